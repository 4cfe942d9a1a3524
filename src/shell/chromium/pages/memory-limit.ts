import { readFileSync } from 'node:fs';
import type { Protocol } from '../contract.ts';

const LIMIT_KB = 1024 * 1024;
/** A page can fill about a gigabyte in a second. */
const LOOK_MS = 200;

/**
 * Ends a page that takes more memory than any small app needs. The engine limits the objects of scripts but not their
 * buffers, and those could fill the computer. Only Linux tells what a process takes at no cost.
 */
export class MemoryLimit {
  readonly #protocol: Protocol;
  /** Ids of the processes in which scripts of the page run. A frame may have its own. */
  readonly #processes = new Set<number>();
  #timer: NodeJS.Timeout | null = null;

  constructor(protocol: Protocol) {
    this.#protocol = protocol;
  }

  /** No script runs before its process has asked for it, and the id of that request begins with that of the process. */
  noteRequest(requestId = ''): void {
    const [, id] = /^(\d+)\.\d+$/.exec(requestId) ?? [];
    if (!id || process.platform !== 'linux') return;
    this.#processes.add(Number(id) % 1_000_000_000); // the engine's own sandbox adds that to it
    this.#timer ??= setInterval(() => this.#look(), LOOK_MS).unref();
  }

  end(): void {
    if (this.#timer) clearInterval(this.#timer);
    this.#timer = null;
    this.#processes.clear();
  }

  #look(): void {
    const taken = [...this.#processes].reduce((sum, id) => sum + memoryOf(id), 0);
    if (taken > LIMIT_KB) this.#kill([...this.#processes]).catch(() => {}); // the engine is gone
  }

  async #kill(ids: number[]): Promise<void> {
    this.end();
    const { processInfo } = await this.#protocol.send('SystemInfo.getProcessInfo');
    for (const { id, type } of processInfo) {
      if (type === 'renderer' && ids.includes(id)) process.kill(id, 'SIGKILL'); // it may be too busy to hear the engine
    }
  }
}

function memoryOf(id: number): number {
  try {
    const status = readFileSync(`/proc/${id}/status`, 'utf8');
    return [...status.matchAll(/^(?:RssAnon|RssShmem|VmSwap):\s*(\d+)/gm)].reduce(
      (sum, [, size]) => sum + Number(size),
      0,
    );
  } catch {
    return 0; // it has ended
  }
}
