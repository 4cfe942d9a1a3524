import { once } from 'node:events';
import { MessageChannel, type MessagePort, parentPort, type Transferable, Worker } from 'node:worker_threads';
import { endsWithin } from '../../../shared/ends-within.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { createLogger, type LogRecord, relayRecords, writeRecord } from '../../logging/index.ts';
import { EntryError, type EntryErrorCode } from '../../registry/index.ts';

/** What a thread can do. The signal aborts when nobody waits for the result any more. */
// biome-ignore lint/suspicious/noExplicitAny: each job takes a value of its own kind
export type Jobs = Record<string, (work: any, signal: AbortSignal) => unknown>;

type Outcome = { result: unknown } | { refusal: EntryErrorCode; text: string | undefined } | { fault: string };

/** The engine keeps the memory of new objects for later ones, by default some hundred megabytes for each thread. */
const YOUNG_LIMIT_MB = 12;
/** A thread that answers nobody for so long will not come back: a page can hold a text that takes hours to read. */
const STUCK_MS = 5_000;

const log = createLogger('thread');

/** Does in a thread of its own what would hold up the program. It starts with its first job, and again after a fault. */
export class WorkThread<Known extends Jobs> {
  readonly #name: string;
  readonly #script: string | URL;
  #thread: Worker | undefined;

  /** The script calls `doJobs`. */
  constructor(name: string, script: string | URL) {
    this.#name = name;
    this.#script = script;
  }

  /** Starts the thread, for whoever knows early that work will come. */
  prepare(): Worker {
    this.#thread ??= this.#start();
    return this.#thread;
  }

  async run<Name extends keyof Known>(
    name: Name,
    work: Parameters<Known[Name]>[0],
    signal?: AbortSignal,
    /** What the thread takes over from the work instead of a copy. */
    taken: readonly Transferable[] = [],
  ): Promise<Awaited<ReturnType<Known[Name]>>> {
    signal?.throwIfAborted();
    const { port1: answer, port2: port } = new MessageChannel();
    const thread = this.prepare();
    thread.postMessage({ name, work, port }, [port, ...taken]);
    try {
      const ended = once(answer, 'close').then(() => {
        throw new Error(`The ${this.#name} thread ended.`);
      });
      const [outcome] = await Promise.race([once(answer, 'message', { signal }), ended]);
      return resultOf(outcome) as Awaited<ReturnType<Known[Name]>>;
    } finally {
      answer.close();
      if (signal?.aborted) void this.#endIfStuck(thread);
    }
  }

  /** Or all later jobs would wait behind the one that nobody wants any more. */
  async #endIfStuck(thread: Worker): Promise<void> {
    const { port1: answer, port2: port } = new MessageChannel();
    thread.postMessage({ name: '', port }, [port]); // no job at all, which any thread has done at once
    const isAwake = await endsWithin(STUCK_MS, Promise.race([once(answer, 'message'), once(answer, 'close')]));
    answer.close();
    if (isAwake) return;
    log.warn(`${this.#name} thread is stuck and was ended`);
    if (this.#thread === thread) this.#thread = undefined;
    await thread.terminate();
  }

  #start(): Worker {
    const thread = new Worker(this.#script, { resourceLimits: { maxYoungGenerationSizeMb: YOUNG_LIMIT_MB } });
    thread.on('message', (record: LogRecord) => writeRecord(record));
    thread.on('error', (error) => {
      log.warn(`${this.#name} thread ended:`, errorMessage(error));
      this.#thread = undefined; // the next job starts another
    });
    thread.unref(); // the program may end at any time
    return thread;
  }
}

/** Makes the script that calls it the work of a thread. */
export function doJobs(jobs: Jobs): void {
  const main = parentPort;
  if (main) relayRecords((record) => main.postMessage(record));
  main?.on('message', async ({ name, work, port }: { name: string; work: unknown; port: MessagePort }) => {
    const left = new AbortController();
    port.on('close', () => left.abort());
    port.postMessage(await outcomeOf(() => jobs[name]?.(work, left.signal)));
    port.close();
  });
}

async function outcomeOf(job: () => unknown): Promise<Outcome> {
  try {
    return { result: await job() };
  } catch (error) {
    if (error instanceof EntryError) return { refusal: error.code, text: error.userMessage };
    return { fault: errorMessage(error) };
  }
}

function resultOf(outcome: Outcome): unknown {
  if ('refusal' in outcome) throw new EntryError(outcome.refusal, outcome.text);
  if ('fault' in outcome) throw new Error(outcome.fault);
  return outcome.result;
}
