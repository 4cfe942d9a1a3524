import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { ScriptService } from '../../platform/scripts/index.ts';
import type { Late } from '../../shared/late.ts';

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

/** The services that run the scripts and the agents of apps. */
export interface AppRuns {
  script: Late<
    Pick<ScriptService, 'live' | 'deadline' | 'childrenChanged'> & {
      recent(query: { limit: number }): { appId: string; script: string; state: string; updatedAt: number }[];
    }
  >;
  harness: Late<Pick<AppExecutionService, 'live' | 'recent'>>;
}

/** Reads for tools that exist before the services they read. */
export class ShellReadSlot {
  readonly #access: Pick<AccessService, 'appName'>;
  readonly #runs: AppRuns;

  constructor(access: Pick<AccessService, 'appName'>, runs: AppRuns) {
    this.#access = access;
    this.#runs = runs;
  }

  /** Scripts and agents together, the last changed first. */
  recentRuns(limit: number): RecentRun[] {
    const { script, harness } = this.#runs;
    const row = (kind: RecentRun['kind'], title: string, run: Pick<RecentRun, 'appId' | 'state' | 'updatedAt'>) => {
      const { appId, state, updatedAt } = run;
      return { kind, appId, appName: this.#access.appName(appId), title, state, updatedAt };
    };
    const runs = [
      ...(script.current?.recent({ limit }) ?? []).map((run) => row('script', run.script, run)),
      ...(harness.current?.recent({ limit }) ?? []).map((run) => row('harness', run.profile, run)),
    ];
    return runs.sort((a, b) => b.updatedAt - a.updatedAt).slice(0, limit);
  }
}
