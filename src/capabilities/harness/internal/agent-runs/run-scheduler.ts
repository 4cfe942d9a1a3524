import { createLogger } from '../../../../platform/logging/index.ts';
import type { RunResource, ToolContext } from '../../../../platform/tool-base/index.ts';

const log = createLogger('run-scheduler');

export class ResourceBusyError extends Error {
  override readonly name = 'ResourceBusyError';

  constructor() {
    super('This page is busy with another run. Wait for it to finish or stop it.');
  }
}

export class RunSchedulerShutdownError extends Error {
  override readonly name = 'RunSchedulerShutdownError';

  constructor() {
    super('Run scheduler is shut down');
  }
}

export interface RunLease {
  readonly runId: string;
  readonly resources: readonly RunResource[];
  /** Frees the run's slot and all that it holds, also what it claimed later. */
  release(): void;
}

interface QueuedRun {
  runId: string;
  resources: readonly RunResource[];
  grant(lease: RunLease): void;
  refuse(error: Error): void;
}

/**
 * Decides when a run may start. Runs start in the order in which they came, but one that waits for a resource holds
 * back only those that want the same.
 */
export class RunScheduler {
  readonly #maxConcurrentRuns: number;
  #queue: QueuedRun[] = [];
  /** What each active run holds, by run id. */
  readonly #active = new Map<string, RunResource[]>();
  #isShutDown = false;

  constructor({ maxConcurrentRuns = Number.POSITIVE_INFINITY }: { maxConcurrentRuns?: number } = {}) {
    if (maxConcurrentRuns < 1) throw new Error('maxConcurrentRuns must be at least one');
    this.#maxConcurrentRuns = maxConcurrentRuns;
  }

  /** Resolves when the run may start. */
  async acquire(runId: string, resources: readonly RunResource[] = []): Promise<RunLease> {
    if (this.#isShutDown) throw new RunSchedulerShutdownError();
    if (this.#active.has(runId) || this.#queue.some((it) => it.runId === runId)) {
      throw new Error(`Run '${runId}' is already scheduled`);
    }
    const keys = exclusiveKeys(resources);
    if (new Set(keys).size < keys.length) {
      throw new Error(`Run '${runId}' requested the same resource more than once`);
    }
    const { promise, resolve, reject } = Promise.withResolvers<RunLease>();
    this.#queue.push({ runId, resources: [...resources], grant: resolve, refuse: reject });
    this.#drain();
    return promise;
  }

  /** Whether the run was still waiting. An active run goes on. */
  cancel(runId: string): boolean {
    const queued = this.#queue.find((it) => it.runId === runId);
    if (!queued) return false;
    this.#queue = this.#queue.filter((it) => it !== queued);
    queued.refuse(new Error(`Run '${runId}' was cancelled while queued`));
    log.debug(`run ${runId} cancelled while queued`);
    this.#drain();
    return true;
  }

  /** Lends an active run one more resource, unless another run has it or already waits for it. */
  claim(runId: string, resource: RunResource): void {
    const held = this.#active.get(runId);
    if (!held || this.#isShutDown) throw new Error('Workload run is no longer active');
    const [key] = exclusiveKeys([resource]);
    if (key !== undefined) {
      if (exclusiveKeys(held).includes(key)) return;
      if (this.#heldKeys().has(key) || exclusiveKeys(this.#queue.flatMap((it) => it.resources)).includes(key)) {
        throw new ResourceBusyError();
      }
    }
    held.push(resource);
  }

  hasExclusiveClaim(): boolean {
    return this.#heldKeys().size > 0;
  }

  /** No run starts any more; active ones end by themselves. */
  shutdown(): void {
    if (this.#isShutDown) return;
    this.#isShutDown = true;
    const refused = this.#queue.splice(0);
    for (const { refuse } of refused) refuse(new RunSchedulerShutdownError());
    if (refused.length > 0) log.warn(`scheduler shut down with ${refused.length} waiting run(s)`);
  }

  #drain(): void {
    const blocked = this.#heldKeys();
    const waiting: QueuedRun[] = [];
    for (const run of this.#queue) {
      const keys = exclusiveKeys(run.resources);
      const mayStart = this.#active.size < this.#maxConcurrentRuns && !keys.some((key) => blocked.has(key));
      // Also the keys of a run that waits, so that no later run overtakes it on one of them.
      for (const key of keys) blocked.add(key);
      if (mayStart) this.#start(run);
      else waiting.push(run);
    }
    this.#queue = waiting;
  }

  #start({ runId, resources, grant }: QueuedRun): void {
    const held = [...resources];
    this.#active.set(runId, held);
    grant({
      runId,
      resources,
      release: () => {
        if (this.#active.get(runId) !== held) return;
        this.#active.delete(runId);
        this.#drain();
      },
    });
  }

  #heldKeys(): Set<string> {
    return new Set(exclusiveKeys([...this.#active.values()].flat()));
  }
}

/** What the run's resources bring, as one context for its tools. */
export function toolContextFrom(lease: Pick<RunLease, 'resources'>): ToolContext {
  const context = new Map<string, unknown>();
  for (const [key, value] of lease.resources.flatMap((resource) => Object.entries(resource.context ?? {}))) {
    if (context.has(key)) throw new Error(`A run may carry the '${key}' capability only once`);
    context.set(key, value);
  }
  return Object.fromEntries(context);
}

function exclusiveKeys(resources: readonly RunResource[]): string[] {
  return resources.filter((resource) => resource.exclusive !== false).map((resource) => resource.key);
}
