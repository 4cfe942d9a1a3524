import type { AccessService, UserConnectionHandle } from '../../../platform/access/index.ts';
import { mountPath, type VirtualFileSystem } from '../../../platform/vfs/index.ts';
import type { VfsMount } from '../../../shared/platform-contracts/filesystem.ts';
import { FILESYSTEM_CONNECTIONS, filesystemConnection } from '../connector.ts';

const DEFAULT_MOUNTS = FILESYSTEM_CONNECTIONS.map(({ ref }) => ref);

/** Keeps the default mounts in place, and one connection of access control for each mount. */
export class Mounts {
  readonly #service: VirtualFileSystem;
  readonly #access: AccessService;
  /** Of the mounts that the user added, by path. */
  readonly #connections = new Map<string, UserConnectionHandle>();

  constructor(service: VirtualFileSystem, access: AccessService) {
    this.#service = service;
    this.#access = access;
  }

  add(path: string, readOnly?: boolean): VfsMount {
    const { id, ref } = filesystemConnection(mountPath(path));
    const isKnown = DEFAULT_MOUNTS.includes(ref) || this.#connections.has(ref);
    // A kill while all data was being deleted can leave the levels of an earlier mount of this name.
    if (!isKnown) this.#access.deleteConnection(id);
    const mount = this.#service.mount(path, readOnly);
    this.seed();
    return mount;
  }

  /** Runs at the start and whenever the disk or access control may have changed without the other. */
  seed(): void {
    const mounted = new Set(this.#service.mounts().map(({ path }) => path));
    for (const path of DEFAULT_MOUNTS) {
      if (!mounted.has(path)) this.#service.mount(path);
      mounted.add(path);
    }
    for (const [path, connection] of this.#connections) {
      if (mounted.has(path)) continue;
      connection.unregister();
      this.#connections.delete(path);
    }
    for (const { id, ref } of this.#access.connections('fs')) {
      const isCurrent = mounted.has(ref) && filesystemConnection(ref).id === id;
      if (!isCurrent) this.#access.deleteConnection(id);
    }
    for (const path of mounted) {
      if (DEFAULT_MOUNTS.includes(path) || this.#connections.has(path)) continue;
      this.#connections.set(path, this.#access.registerUserConnection(filesystemConnection(path)));
    }
  }
}
