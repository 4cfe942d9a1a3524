import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import type { AccessService } from '../../platform/access/index.ts';

/** A run of an app, as the assistant reads of it. */
export interface RecentRun {
  kind: 'script' | 'harness';
  appId: string;
  appName: string;
  /** The name of the script or of the agent's profile. */
  title: string;
  state: string;
  updatedAt: number;
}

interface RunSources {
  scripts: {
    recent(query: { limit: number }): { appId: string; script: string; state: string; updatedAt: number }[];
  };
  execution: Pick<AppExecutionService, 'recent'>;
}

/** Reads for tools that exist before the services they read. */
export class ShellReadSlot {
  readonly #access: Pick<AccessService, 'appName'>;
  #sources: RunSources | undefined;

  constructor(access: Pick<AccessService, 'appName'>) {
    this.#access = access;
  }

  bind(sources: RunSources): void {
    this.#sources = sources;
  }

  /** Scripts and agents together, the last changed first. */
  recentRuns(limit: number): RecentRun[] {
    if (!this.#sources) return [];
    const { scripts, execution } = this.#sources;
    const row = (kind: RecentRun['kind'], title: string, run: Pick<RecentRun, 'appId' | 'state' | 'updatedAt'>) => {
      const { appId, state, updatedAt } = run;
      return { kind, appId, appName: this.#access.appName(appId), title, state, updatedAt };
    };
    const runs = [
      ...scripts.recent({ limit }).map((run) => row('script', run.script, run)),
      ...execution.recent({ limit }).map((run) => row('harness', run.profile, run)),
    ];
    return runs.sort((a, b) => b.updatedAt - a.updatedAt).slice(0, limit);
  }
}
