import type { Connection } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import type {
  VfsEntry,
  VfsFileSnapshot,
  VfsListArgs,
  VfsListPage,
  VfsMkdirArgs,
  VfsMount,
  VfsMutationResult,
  VfsReadArgs,
  VfsReadResult,
  VfsRemoveArgs,
  VfsRenameArgs,
  VfsTree,
  VfsWriteArgs,
} from './types.ts';

/** A tree of files and folders that lies in a database alone. */
export class VirtualFileSystem {
  readonly #db: () => Connection;
  readonly #now: () => number;

  constructor(db: () => Connection, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
  }

  mounts(): VfsMount[] {
    throw this.#unavailable();
  }

  mount(_path: string, _readOnly = false): VfsMount {
    throw this.#unavailable();
  }

  stat(_path: string): VfsEntry | null {
    throw this.#unavailable();
  }

  list(_args: VfsListArgs): VfsListPage {
    throw this.#unavailable();
  }

  read(_args: VfsReadArgs): VfsReadResult {
    throw this.#unavailable();
  }

  snapshotFile(_path: string, _expectedRevision: string, _maxBytes: number): VfsFileSnapshot {
    throw this.#unavailable();
  }

  readTree(_path: string, _expectedRevision: string): VfsTree {
    throw this.#unavailable();
  }

  write(_caller: string, _args: VfsWriteArgs): VfsMutationResult {
    throw this.#unavailable();
  }

  mkdir(_caller: string, _args: VfsMkdirArgs): VfsMutationResult {
    throw this.#unavailable();
  }

  rename(_caller: string, _args: VfsRenameArgs): VfsMutationResult {
    throw this.#unavailable();
  }

  remove(_caller: string, _args: VfsRemoveArgs): VfsMutationResult {
    throw this.#unavailable();
  }

  reset(): void {
    throw this.#unavailable();
  }

  #unavailable(): EntryError {
    void this.#db;
    void this.#now;
    return new EntryError('unavailable');
  }
}
