/*
 * Lets the toolkit's skill loader walk the virtual disk as if it were an execution environment,
 * but only below one mount and only for reading. Operations on a path go through one runner, which
 * checks cancellation and access, counts the call, normalises the path and turns whatever is
 * thrown into an error value. The counters belong to the instance and are not reset, so each
 * discovery needs a new one.
 */
import { setImmediate } from 'node:timers/promises';
import { EntryError } from '../../../../platform/registry/index.ts';
import { mountForPath, pathParts, type VirtualFileSystem } from '../../../../platform/vfs/index.ts';
import type { VfsEntry } from '../../../../shared/sdk/index.ts';
import type {
  ExecutionEnv,
  FileError,
  FileErrorCode,
  FileInfo,
  loadToolkit,
  ToolkitContext,
} from '../toolkit/toolkit.ts';

export const SKILLS_MOUNT = '/skills';

/**
 * The bounds are inclusive: the 2,048th operation still passes and the next one fails.
 */
const MAX_OPERATIONS = 2_048;
const MAX_LISTED = 1_024;
const MAX_FILE_BYTES = 64 * 1_024;
const MAX_TEXT_BYTES = 1_024 * 1_024;

type Outcome<Value> = { ok: true; value: Value } | { ok: false; error: FileError };

interface SkillNamespaceDeps {
  fs: Pick<VirtualFileSystem, 'stat' | 'list' | 'read'>;
  toolkit: Awaited<ReturnType<typeof loadToolkit>>;
  /** Asked at every operation: the user may take the files away in the middle. */
  isAvailable(): boolean;
}

/** What the toolkit sees of the user's skills: files to read, within bounds, and nothing else. Serves one discovery. */
export class SkillNamespace implements ExecutionEnv {
  readonly cwd = SKILLS_MOUNT;
  readonly #deps: SkillNamespaceDeps;
  /**
   * These three add up over the whole life of the instance, not per call.
   */
  #operations = 0;
  #listed = 0;
  #textBytes = 0;

  constructor(deps: SkillNamespaceDeps) {
    this.#deps = deps;
  }

  /**
   * Only normalises the path and checks its mount; the entry need not exist.
   */
  absolutePath(path: string, context: ToolkitContext): Promise<Outcome<string>> {
    return this.#run(path, context, (address) => address);
  }

  joinPath(parts: string[], context: ToolkitContext): Promise<Outcome<string>> {
    return this.absolutePath(parts.join('/'), context);
  }

  fileInfo(path: string, context: ToolkitContext): Promise<Outcome<FileInfo>> {
    return this.#run(path, context, (address) => fileInfo(this.#entry(address)));
  }

  /**
   * Takes the path from the disk's own entry, so unlike absolutePath it fails with not_found for a
   * missing one.
   */
  canonicalPath(path: string, context: ToolkitContext): Promise<Outcome<string>> {
    return this.#run(path, context, (address) => this.#entry(address).path);
  }

  /**
   * A missing entry is a successful false, while a path outside the mount is still an error.
   */
  exists(path: string, context: ToolkitContext): Promise<Outcome<boolean>> {
    return this.#run(path, context, (address) => this.#deps.fs.stat(address) !== null);
  }

  listDir(path: string, context: ToolkitContext): Promise<Outcome<FileInfo[]>> {
    return this.#run(path, context, (address) => {
      const found: FileInfo[] = [];
      let cursor: string | null = null;
      do {
        // The first page has no cursor, and spreading null adds nothing to the request.
        const page = this.#deps.fs.list({ path: address, limit: 100, ...(cursor && { cursor }) });
        this.#listed += page.entries.length;
        // Checked page by page, so a huge folder stops the walk early. Listing the same folder
        // again counts its entries again.
        if (this.#listed > MAX_LISTED) throw this.#error('invalid', 'Skill entry limit exceeded.', address);
        found.push(...page.entries.map(fileInfo));
        cursor = page.nextCursor;
      } while (cursor);
      return found;
    });
  }

  readTextFile(path: string, context: ToolkitContext): Promise<Outcome<string>> {
    return this.#run(path, context, (address) => this.#text(address));
  }

  readTextLines(
    path: string,
    options: { maxLines?: number } | undefined,
    context: ToolkitContext,
  ): Promise<Outcome<string[]>> {
    // Without maxLines the slice keeps every line. The whole file is charged to the text limit
    // even if few lines are wanted, and a carriage return stays at the end of its line.
    return this.#run(path, context, (address) => this.#text(address).split('\n').slice(0, options?.maxLines));
  }

  /**
   * The refusals skip the runner: they touch no disk, count as no operation and ask for no access.
   */
  openTextLineReader = () => this.#refuse();
  readBinaryFile = () => this.#refuse();
  writeFile = () => this.#refuse();
  appendFile = () => this.#refuse();
  renameFile = () => this.#refuse();
  createDir = () => this.#refuse();
  remove = () => this.#refuse();
  createTempDir = () => this.#refuse();
  createTempFile = () => this.#refuse();

  async exec() {
    const { ExecutionError } = this.#deps.toolkit;
    return { ok: false as const, error: new ExecutionError('shell_unavailable', 'VFS has no shell.') };
  }

  async cleanup(): Promise<void> {}

  /**
   * The operation must be synchronous, since a promise returned by it would reject outside the try
   * block.
   */
  async #run<Value>(
    path: string,
    { abortSignal }: ToolkitContext,
    operation: (address: string) => Value,
  ): Promise<Outcome<Value>> {
    // Must stay ahead of the checks, so that a cancellation or a withdrawal during the wait is
    // seen before the disk is touched.
    await setImmediate(); // lets the program go on: the loader waits for nothing else
    try {
      if (abortSignal?.aborted) throw this.#error('aborted', 'Skill discovery cancelled.');
      if (!this.#deps.isAvailable()) throw this.#error('permission_denied', 'Skills access is not Allow.');
      // Counted before the path is examined, so calls that then fail use up the limit too.
      this.#operations += 1;
      if (this.#operations > MAX_OPERATIONS) throw this.#error('invalid', 'Skill operation limit exceeded.');
      return { ok: true, value: operation(this.#address(path)) };
    } catch (error) {
      // Errors made here keep their code and text; those from the disk get a general message and
      // only not_found survives as a code.
      if (error instanceof this.#deps.toolkit.FileError) return { ok: false, error };
      const code = error instanceof EntryError && error.code === 'not_found' ? 'not_found' : 'invalid';
      return { ok: false, error: this.#error(code, 'Virtual skill read failed.', path) };
    }
  }

  #address(path: string): string {
    const absolute = path.startsWith('/') ? path : `${SKILLS_MOUNT}/${path}`;
    if (mountForPath(absolute) !== SKILLS_MOUNT) {
      throw this.#error('permission_denied', 'Use the skills mount.', path);
    }
    // Rebuilt from its parts, so /skills//cook/ becomes /skills/cook.
    return `/${pathParts(absolute).join('/')}`;
  }

  #entry(address: string): VfsEntry {
    const entry = this.#deps.fs.stat(address);
    if (!entry) throw this.#error('not_found', 'Skill entry is missing.', address);
    return entry;
  }

  #text(address: string): string {
    const entry = this.#deps.fs.stat(address);
    if (!entry) throw this.#error('not_found', 'Skill file is missing.', address);
    if (entry.kind === 'directory') throw this.#error('is_directory', 'Select a file.', address);
    const fits = entry.size <= MAX_FILE_BYTES;
    // Charged before the read. A file that is too large by itself is not charged, so it takes
    // nothing from the others.
    if (fits) this.#textBytes += entry.size;
    if (!fits || this.#textBytes > MAX_TEXT_BYTES) {
      throw this.#error('invalid', 'Skill text limit exceeded.', address);
    }
    // The revision ties the read to the entry whose size was just checked.
    return this.#deps.fs.read({ path: address, expectedRevision: entry.revision }).content;
  }

  async #refuse() {
    return { ok: false as const, error: this.#error('not_supported', 'Read-only skill discovery.') };
  }

  /**
   * The class comes from the loaded toolkit, the same one the runner tests with instanceof.
   */
  #error(code: FileErrorCode, message: string, path?: string): FileError {
    return new this.#deps.toolkit.FileError(code, message, path);
  }
}

function fileInfo({ path, kind, size, updatedAt }: VfsEntry): FileInfo {
  return { name: path.slice(path.lastIndexOf('/') + 1), path, kind, size, mtimeMs: updatedAt };
}
