/*
 * Keeps the registered apps in memory by id and decides whether a schedule can start its target in
 * one of them. Lookups for running ask the injected targets about availability first, so a
 * registered app that access control turns away counts as absent. `obstacle` answers with a reason
 * for a stored schedule, while `get` and `check` throw. A caller that awaits something keeps the
 * `TargetApp` it was given and hands it to `requireSame` afterwards, which compares the object
 * itself and not its revision.
 */
import type { AppDefinition, ScheduleTarget, ScheduleView, TargetCatalog } from '../../../shared/sdk/index.ts';
import { matchesRecordSchema } from '../../app-host/index.ts';
import { EntryError } from '../../registry/index.ts';
import { metadata, type ScheduleRow, type TargetMetadata } from './schedule-rows.ts';
import type { SchedulerTargets } from './scheduler-targets.ts';
import type { ScheduleDraft } from './time-rule.ts';

const MAX_INPUT_BYTES = 65_536;
/**
 * Counted in UTF-8 bytes, not in characters: 131,073 letters of two bytes each make 262,146 and
 * are refused.
 */
const MAX_MESSAGE_BYTES = 262_144;

/** A registered app. Each registration makes a new one, so who waits can tell that the app changed meanwhile. */
export interface TargetApp {
  readonly definition: AppDefinition;
  readonly revision: string;
}

/** The apps that are registered, and what of them a schedule can start. */
export class TargetApps {
  readonly #targets: SchedulerTargets;
  readonly #apps = new Map<string, TargetApp>();

  constructor(targets: SchedulerTargets) {
    this.#targets = targets;
  }

  add(definition: AppDefinition, revision: string): TargetApp {
    const app = { definition, revision };
    // Replaces an earlier registration of the same id. Whoever still holds the old object is
    // refused by `requireSame`, even when the revision is equal.
    this.#apps.set(definition.id, app);
    return app;
  }

  remove(app: TargetApp): void {
    const { id } = app.definition;
    // A late removal must not take away a newer registration: after adding A1 and then A2 under
    // one id, removing A1 leaves A2 in place.
    if (this.#apps.get(id) === app) this.#apps.delete(id);
  }

  /** The app as it is now; refuses one that cannot run, and one of another revision than the given. */
  get(appId: string, revision?: string): TargetApp {
    const app = this.#available(appId);
    if (!app || (revision !== undefined && revision !== app.revision)) throw new EntryError('unavailable');
    return app;
  }

  /** Refuses when the app is not the one that was checked. */
  requireSame(checked: TargetApp): void {
    if (this.get(checked.definition.id) !== checked) throw new EntryError('unavailable');
  }

  /** Why the schedule cannot run, or null. */
  obstacle(row: ScheduleRow): ScheduleView['unavailableReason'] {
    // The first reason that applies is the one reported, so the row's own flags win over the state
    // of its app.
    if (row.removed_at !== null) return 'removed';
    if (row.retired) return 'retired';
    const app = this.#available(row.app_id);
    if (!app) return 'app_unavailable';
    if (app.revision !== row.definition_revision) return 'definition_changed';
    return hasTarget(app.definition, metadata(row)) ? null : 'target_missing';
  }

  /** Refuses a draft that could not run now, and gives its app. */
  async check({ appId, definitionRevision, target }: ScheduleDraft): Promise<TargetApp> {
    const app = this.get(appId, definitionRevision);
    if (!hasTarget(app.definition, target)) throw new EntryError('unavailable');
    if (target.kind === 'script') checkInput(app.definition, target);
    else if (!target.message.trim() || Buffer.byteLength(target.message) > MAX_MESSAGE_BYTES) {
      throw new EntryError('invalid_args', 'Enter a message of at most 256 KiB.');
    }
    // The app was looked up before this wait and may have been replaced when it ends, which is why
    // callers compare again with `requireSame`.
    await this.#targets.check(appId, target);
    return app;
  }

  list(appId: string | undefined, cursor: string, limit: number): TargetCatalog {
    // The cursor is the last id of the page before and is itself left out. With a, b and c and a
    // limit of 2, the first page is a, b with cursor b, and the next is c with null. The limit
    // must be at least 1.
    const ids = [...this.#apps.keys()].filter((id) => id > cursor && (appId === undefined || id === appId)).sort();
    const apps = ids.slice(0, limit).map((id) => this.#describe(id));
    return { apps, nextCursor: ids.length > limit ? apps.at(-1)!.id : null };
  }

  #available(appId: string): TargetApp | undefined {
    return this.#targets.available(appId) ? this.#apps.get(appId) : undefined;
  }

  #describe(id: string): TargetCatalog['apps'][number] {
    const { definition, revision } = this.#apps.get(id)!;
    return {
      id,
      name: definition.name,
      revision,
      state: this.#targets.available(id) ? 'ready' : 'unavailable',
      scripts: scriptsOf(definition).map(({ name, inputSchema }) => ({ name, inputSchema })),
      profiles: definition.profiles.map(({ name }) => ({ name })),
    };
  }
}

function hasTarget(definition: AppDefinition, target: TargetMetadata): boolean {
  return target.kind === 'script'
    ? scriptsOf(definition).some(({ name }) => name === target.script)
    : definition.profiles.some(({ name }) => name === target.profile);
}

/**
 * Expects that `hasTarget` has already found the script.
 */
function checkInput(definition: AppDefinition, target: ScheduleTarget & { kind: 'script' }): void {
  const { inputSchema } = scriptsOf(definition).find(({ name }) => name === target.script)!;
  const isFitting =
    matchesRecordSchema(inputSchema, target.input) &&
    Buffer.byteLength(JSON.stringify(target.input)) <= MAX_INPUT_BYTES;
  if (!isFitting) throw new EntryError('invalid_args', 'Check the script input.');
}

function scriptsOf(definition: AppDefinition) {
  // Definitions of other format versions count as having no scripts, so a script schedule on one
  // has no target.
  return definition.formatVersion === 2 ? definition.scripts : [];
}
