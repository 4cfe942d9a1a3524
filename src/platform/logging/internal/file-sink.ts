import {
  appendFileSync,
  closeSync,
  existsSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
} from 'node:fs';
import { join } from 'node:path';

const MAX_BYTES = 5 * 1024 * 1024;
const BACKUPS = 3;

/** Throws when the folder or the file cannot be opened; the sink itself never fails towards its user. */
export function createFileSink(dir: string, options: { maxBytes?: number; backups?: number } = {}): FileSink {
  mkdirSync(dir, { recursive: true });
  return new FileSink(join(dir, 'app.log'), options.maxBytes ?? MAX_BYTES, options.backups ?? BACKUPS);
}

/** Appends lines to a file that is renamed to `.1`, `.2` and so on before it would grow past its limit. */
export class FileSink {
  readonly filePath: string;
  readonly #maxBytes: number;
  readonly #backups: number;
  #file: number | null;
  #bytes: number;
  /** A crash or a full disk can cut a line short. The next one must not become a part of it. */
  #mayBeCut = true;
  #closed = false;

  constructor(filePath: string, maxBytes: number, backups: number) {
    this.filePath = filePath;
    this.#maxBytes = maxBytes;
    this.#backups = backups;
    this.#file = openSync(filePath, 'a+');
    this.#bytes = fstatSync(this.#file).size;
  }

  write(line: string): void {
    if (this.#closed) return;
    const text = line.endsWith('\n') ? line : `${line}\n`;
    const size = Buffer.byteLength(text);
    try {
      const file = this.#file === null || this.#bytes + size > this.#maxBytes ? this.#rotate() : this.#file;
      if (this.#mayBeCut && isCut(file)) appendFileSync(file, '\n');
      this.#mayBeCut = false;
      appendFileSync(file, text);
      this.#bytes += size;
    } catch {
      // A full or vanished disk must not stop the program, and there is nowhere to report it.
      this.#mayBeCut = true;
    }
  }

  /** Also of what the backups hold. */
  clear(): void {
    for (let number = 1; number <= this.#backups; number++) rmSync(`${this.filePath}.${number}`, { force: true });
    if (this.#file !== null) ftruncateSync(this.#file);
    this.#bytes = 0;
  }

  close(): void {
    this.#closed = true;
    try {
      this.#closeFile();
    } catch {
      // as above
    }
  }

  #rotate(): number {
    try {
      this.#closeFile();
      // While no file can be opened, every line comes here; only the first may push a backup out.
      if (existsSync(this.filePath)) {
        for (let number = this.#backups - 1; number >= 1; number--) {
          renameIfPresent(`${this.filePath}.${number}`, `${this.filePath}.${number + 1}`);
        }
        renameSync(this.filePath, `${this.filePath}.1`);
      }
    } catch {
      // The log goes on in whatever file can be opened.
    }
    this.#file = openSync(this.filePath, 'a+');
    this.#bytes = 0;
    return this.#file;
  }

  #closeFile(): void {
    const file = this.#file;
    this.#file = null; // first: a number whose closing failed may already belong to another file
    if (file !== null) closeSync(file);
  }
}

function isCut(file: number): boolean {
  const { size } = fstatSync(file);
  const last = Buffer.alloc(1);
  return size > 0 && readSync(file, last, 0, 1, size - 1) === 1 && last.toString() !== '\n';
}

function renameIfPresent(from: string, to: string): void {
  if (existsSync(from)) renameSync(from, to);
}
