import { createLogger } from '../../../../platform/logging/index.ts';
import type { RunResource, ToolContext } from '../../../../platform/tool-base/index.ts';
import type { AgentRunId } from '../ids.ts';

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
  readonly agentRunId: AgentRunId;
  readonly resources: readonly RunResource[];
  /** Frees the run's slot and all that it holds, also what it claimed later. */
  release(): void;
}

interface QueuedRun {
  agentRunId: AgentRunId;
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
  readonly #active = new Map<AgentRunId, RunResource[]>();
  #isShutDown = false;

  constructor({ maxConcurrentRuns = Number.POSITIVE_INFINITY }: { maxConcurrentRuns?: number } = {}) {
    if (maxConcurrentRuns < 1) throw new Error('maxConcurrentRuns must be at least one');
    this.#maxConcurrentRuns = maxConcurrentRuns;
  }

  /** Resolves when the run may start. */
  async acquire(agentRunId: AgentRunId, resources: readonly RunResource[] = []): Promise<RunLease> {
    if (this.#isShutDown) throw new RunSchedulerShutdownError();
    if (this.#active.has(agentRunId) || this.#queue.some((it) => it.agentRunId === agentRunId)) {
      throw new Error(`Run '${agentRunId}' is already scheduled`);
    }
    const keys = exclusiveKeys(resources);
    if (new Set(keys).size < keys.length) {
      throw new Error(`Run '${agentRunId}' requested the same resource more than once`);
    }
    const { promise, resolve, reject } = Promise.withResolvers<RunLease>();
    this.#queue.push({ agentRunId, resources: [...resources], grant: resolve, refuse: reject });
    this.#drain();
    return promise;
  }

  /** Whether the run was still waiting. An active run goes on. */
  cancel(agentRunId: AgentRunId): boolean {
    const queued = this.#queue.find((it) => it.agentRunId === agentRunId);
    if (!queued) return false;
    this.#queue = this.#queue.filter((it) => it !== queued);
    queued.refuse(new Error(`Run '${agentRunId}' was cancelled while queued`));
    log.debug(`run ${agentRunId} cancelled while queued`);
    this.#drain();
    return true;
  }

  /** Lends an active run one more resource, unless another run has it or already waits for it. */
  claim(agentRunId: AgentRunId, resource: RunResource): void {
    const held = this.#active.get(agentRunId);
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

  #start({ agentRunId, resources, grant }: QueuedRun): void {
    const held = [...resources];
    this.#active.set(agentRunId, held);
    grant({
      agentRunId,
      resources,
      release: () => {
        if (this.#active.get(agentRunId) !== held) return;
        this.#active.delete(agentRunId);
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
