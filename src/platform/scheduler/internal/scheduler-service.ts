/*
 * Takes requests from the owner, from apps, from a paired phone and from the host and catalog of
 * the apps, and turns them into changes of the stored schedules. A change that needs its target
 * checked goes through three stages: it reads the row, waits for the check, and then reads and
 * compares again inside a transaction before it saves. The expected version catches edits by
 * others, and the guard a right that was lost. Firing is left to the clock, which shares the store
 * and the targets. Changes end in one notice to the listeners.
 */
import { setImmediate } from 'node:timers/promises';
import { guarded } from '../../../shared/guarded.ts';
import { Listeners } from '../../../shared/listeners.ts';
import { actionsToSchedule } from '../../../shared/schedule-access.ts';
import {
  type AppDefinition,
  canonicalJson,
  type EntryTypes,
  type ModelCatalog,
  matchesSchema,
  type ScheduledRunView,
  type ScheduleView,
  schedulesContracts,
  type TargetCatalog,
} from '../../../shared/sdk/index.ts';
import type { AppHostService, AppServiceHandle } from '../../app-host/index.ts';
import type { Connection } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { followManifest, manifestSchedules } from './manifest-schedules.ts';
import { ScheduleClock } from './schedule-clock.ts';
import { newScheduleRow, type ScheduleRow, targetColumns, targetOf } from './schedule-rows.ts';
import { ScheduleStore } from './schedule-store.ts';
import { occurrenceView, scheduleView } from './schedule-views.ts';
import { isAdmitted, type SchedulerTargets } from './scheduler-targets.ts';
import { type ShellSchedule, shellSchedules } from './shell-schedules.ts';
import { TargetApps } from './target-apps.ts';
import { createFingerprint, nextTime, normalizeDraft } from './time-rule.ts';

const MAX_LIVE_SCHEDULES = 64; // of one app, whoever made them

type Entries = EntryTypes<typeof schedulesContracts>;
/**
 * `Args<'create'>` is the type of the arguments of 'scheduleAdmin.create'. The intersection with
 * the known names lets any string stand for the verb; an unknown one gives `never`.
 */
type Args<Verb extends string> = Entries[`scheduleAdmin.${Verb}` & keyof Entries]['args'];
type Result<Verb extends string> = Entries[`scheduleAdmin.${Verb}` & keyof Entries]['result'];

/** Whether the caller may still write. Asked in the transaction that writes. */
export type Guard = () => boolean;
/**
 * The owner has no permission that could be withdrawn during a wait.
 */
const ownerGuard: Guard = () => true;

/**
 * The schedules of every app: who may change them, what they start, and when. Whatever a change had to wait for is checked
 * again in the transaction that writes it.
 */
export class SchedulerService implements AppHostService {
  readonly #store: ScheduleStore;
  readonly #targets: SchedulerTargets;
  readonly #now: () => number;
  readonly #localZone: string | undefined;
  /**
   * The apps that are registered now. They live in memory, while their schedules stay in the
   * store.
   */
  readonly #apps: TargetApps;
  readonly #clock: ScheduleClock;
  readonly #listeners = new Listeners();
  /**
   * Silences notices and ends a purge between two rounds. `start` takes it back.
   */
  #isClosed = false;
  /**
   * True from the first change until the microtask that tells the listeners.
   */
  #isPublishing = false;

  constructor(db: Connection, targets: SchedulerTargets, now: () => number = Date.now, localZone?: string) {
    this.#store = new ScheduleStore(db);
    this.#targets = targets;
    this.#now = now;
    this.#localZone = localZone;
    this.#apps = new TargetApps(targets);
    this.#clock = new ScheduleClock({
      store: this.#store,
      targets,
      obstacle: (row) => this.#apps.obstacle(row),
      publish: () => this.#publish(),
      now,
    });
  }

  /** Also after `close`. Whoever listens hears that it runs again. */
  start(): void {
    // Must come before the notice, which is dropped while the service counts as closed.
    this.#isClosed = false;
    this.#clock.start();
    this.#publish();
  }

  tick(): Promise<void> {
    return this.#clock.tick();
  }

  async close(): Promise<void> {
    // Set before the wait, so that nothing that the clock still finishes is announced and a
    // running purge stops.
    this.#isClosed = true;
    await this.#clock.close();
  }

  /** Something changed that schedules depend on or show: a run, an access level, an app. */
  runsChanged(): void {
    this.#publish();
  }

  onChange(listener: () => void): () => void {
    return this.#listeners.listen(guarded(listener)); // a closed view must not stop the others
  }

  // What the host of the apps asks.

  validate(definition: AppDefinition): void {
    // The result is dropped: what counts is that a bad schedule in the manifest throws here,
    // before anything is installed.
    manifestSchedules(definition, '', this.#now(), this.#localZone);
  }

  busy(): boolean {
    return false;
  }

  register(definition: AppDefinition, revision: string): AppServiceHandle {
    const app = this.#apps.add(definition, revision);
    this.#publish();
    // Leaving takes the app out of memory alone. Its schedules stay stored and are shown with what
    // stands in their way.
    return {
      async stop() {},
      unregister: () => {
        this.#apps.remove(app);
        this.#publish();
      },
    };
  }

  // What the catalog of the apps asks.

  /** Part of the transaction that saves the package, so that both come or neither does. */
  install(definition: AppDefinition, revision: string): void {
    // Worked out before the transaction, so a bad rule throws with nothing written.
    const seeds = manifestSchedules(definition, revision, this.#now(), this.#localZone);
    this.#store.transaction(() => {
      followManifest(this.#store, definition, revision, seeds);
      // Counted after the manifest was followed, when retired schedules have made room and new
      // ones are in. Hence 0 to add; a throw undoes all of it.
      this.#requireRoom(definition.id, 0);
    });
    this.#publish();
  }

  pauseApp(appId: string): void {
    this.#store.pauseApp(appId);
    this.#publish();
  }

  /** Lets other work go on meanwhile. No end of the program waits for it: the next start finishes it. */
  async purgeApp(appId: string): Promise<void> {
    // Each round is a transaction of its own, so what was deleted stays deleted when the purge is
    // cut short, and calling it again goes on from there.
    while (!this.#store.purgeSome(appId)) {
      await setImmediate();
      // Asked after the pause, since that is where a close can come in between.
      if (this.#isClosed) throw new EntryError('unavailable');
    }
    this.#publish();
  }

  /** The user's AI account has been replaced: gives the new references by the old ones. What was on stays on. */
  replaceModels(models: ReadonlyMap<string, string>): void {
    // All references change or none does. A row that changes gets a new version, so whoever read
    // it before has to reload.
    this.#store.transaction(() => {
      for (const [from, to] of models) this.#store.replaceModel(from, to);
    });
    this.#publish();
  }

  // What the owner and, with a guard, apps ask.

  async create(
    request: Args<'create'>,
    creatorAppId: string | null = null,
    guard: Guard = ownerGuard,
  ): Promise<ScheduleView> {
    requireArgs('scheduleAdmin.create', request);
    const { requestKey, ...content } = request;
    const fingerprint = createFingerprint(request);
    // The key of an app is kept together with the app and its target, as in `["b","news","k"]`, so
    // the same key from two apps, or for two targets, does not clash. The owner's key stands
    // alone.
    const receiptKey = creatorAppId === null ? requestKey : JSON.stringify([creatorAppId, request.appId, requestKey]);
    // Looked up before the target is checked, so a repeat gets its answer even when the app has
    // since changed or gone.
    const known = this.#receipt(receiptKey, fingerprint);
    if (known) return this.#view(known);

    const draft = normalizeDraft(content, this.#now(), this.#localZone);
    const app = await this.#apps.check(draft);
    const row = this.#store.transaction(() => {
      // The same request sent twice at once passes the first lookup twice. Whichever writes second
      // finds the row here, and it does so before the count, so a repeat is not refused when the
      // app is full.
      const committed = this.#receipt(receiptKey, fingerprint);
      if (committed) return committed;
      this.#apps.requireSame(app);
      requireHeld(guard);
      // With 63 live schedules this one still fits, as the 64th; with 64 it is refused.
      this.#requireRoom(draft.appId, 1);
      const created = newScheduleRow(draft, app.definition.name, {
        create_key: receiptKey,
        create_fingerprint: fingerprint,
        creator_app_id: creatorAppId,
      });
      this.#store.put(created);
      return created;
    });
    this.#publish();
    return this.#view(row);
  }

  /** A change of what runs or when pauses the schedule; a new name does not. */
  async update(request: Args<'update'>, guard: Guard = ownerGuard): Promise<ScheduleView> {
    requireArgs('scheduleAdmin.update', request);
    const { id, expectedVersion, definitionRevision, changes } = request;
    // Refuses a stale version before the work of the check. The row read here serves to fill in
    // what the request leaves out.
    const before = this.#writable(id, expectedVersion);
    const { app_id: appId, name, cron, time_zone: timeZone } = before;
    // The changes come last and so win over the stored values. The revision is that of the
    // request, not of the row, which is how a schedule moves to a new package.
    const content = { appId, definitionRevision, name, cron, timeZone, target: targetOf(before), ...changes };
    const draft = normalizeDraft(content, this.#now(), this.#localZone);
    const app = await this.#apps.check(draft);
    const row = this.#store.transaction(() => {
      requireHeld(guard);
      // Read again, since the row may have changed during the check. What is saved builds on this
      // one, not on `before`.
      const stored = this.#writable(id, expectedVersion);
      this.#apps.requireSame(app);
      // Targets are objects built anew for each reading, so they are compared by their JSON and
      // not by identity.
      const isSameExecution =
        stored.definition_revision === draft.definitionRevision &&
        stored.cron === draft.cron &&
        stored.time_zone === draft.timeZone &&
        canonicalJson(targetOf(stored)) === canonicalJson(draft.target);
      if (isSameExecution && stored.name === draft.name) return stored;
      // A retired schedule is not among the live ones, and saving brings it back, so it needs a
      // free place.
      if (stored.retired) this.#requireRoom(appId, 1);
      // An edit marks the schedule as the user's own, and one that was retired is live again. The
      // last spread adds nothing when only the name differs, so such a schedule stays on with its
      // next time.
      return this.#save({
        ...stored,
        name: draft.name,
        cron: draft.cron,
        time_zone: draft.timeZone,
        definition_revision: draft.definitionRevision,
        ...targetColumns(draft.target),
        user_modified: 1,
        retired: 0,
        ...(!isSameExecution && { enabled: 0, next_at: null }),
      });
    });
    this.#publish();
    return this.#view(row);
  }

  /** The schedule keeps its history and can be read. */
  remove(id: string, expectedVersion: number): Record<string, never> {
    this.#store.transaction(() => {
      // Comes before the version check, so repeating a removal with the old version succeeds and
      // keeps the first time of removal.
      if (this.#store.row(id).removed_at !== null) return;
      this.#save({ ...this.#writable(id, expectedVersion), removed_at: this.#now(), enabled: 0, next_at: null });
    });
    this.#publish();
    return {};
  }

  async setEnabled(
    id: string,
    enabled: boolean,
    expectedVersion: number,
    guard: Guard = ownerGuard,
  ): Promise<ScheduleView> {
    const before = this.#writable(id, expectedVersion);
    // Turning off needs no check, so it works even when the app is gone or the target no longer
    // fits.
    const app = enabled ? await this.#checkStored(before) : null;
    const row = this.#store.transaction(() => {
      requireHeld(guard);
      const stored = this.#writable(id, expectedVersion);
      if (app) {
        // The target passed its check before the wait; what can change meanwhile is the app, its
        // revision and the access level. They are asked here, with the stored row, so that nothing
        // is turned on that could not start.
        this.#requireAvailable(stored);
        this.#apps.requireSame(app);
        if (!isAdmitted(this.#targets, stored)) throw new EntryError('denied', missingAccess(stored));
      }
      // Already as wanted: no new version, and a schedule that is on keeps its next time.
      if (Boolean(stored.enabled) === enabled) return stored;
      // Counted from now, so times that passed while it was off are not made up for.
      const nextAt = enabled ? nextTime(stored.cron, stored.time_zone, this.#now()) : null;
      return this.#save({ ...stored, enabled: enabled ? 1 : 0, next_at: nextAt });
    });
    this.#publish();
    return this.#view(row);
  }

  list(appId?: string, cursor?: string, limit = 50, includeRemoved = false, creatorAppId?: string): Result<'list'> {
    requireLimit(limit, 100);
    // One row more than asked tells whether another page follows. With a limit of 50 and 51 rows
    // found, 50 are shown and the cursor is the id of the 50th, after which the next page begins.
    const rows = this.#store.page({ appId, cursor, includeRemoved, creatorAppId }, limit + 1);
    const schedules = rows.slice(0, limit).map((row) => this.#view(row));
    return { schedules, nextCursor: rows.length > limit ? schedules.at(-1)!.id : null };
  }

  get(id: string, before = Number.MAX_SAFE_INTEGER, limit = 20): Result<'get'> {
    requireLimit(limit, 100);
    const row = this.#store.row(id);
    const rows = this.#store.history(id, before, limit + 1);
    const occurrences = rows.slice(0, limit).map(occurrenceView);
    // The cursor is a time here, which the caller gives as `before` to get older firings.
    const nextCursor = rows.length > limit ? occurrences.at(-1)!.at : null;
    return { schedule: this.#view(row), target: targetOf(row), occurrences, nextCursor };
  }

  /** Also a schedule that is off, which stays so. */
  async runNow(id: string, expectedVersion: number, requestKey: string): Promise<Result<'runNow'>> {
    const occurrence = await this.#clock.runNow(id, expectedVersion, requestKey);
    const { id: occurrenceId, run_id: runId, state, reason } = occurrence;
    return { occurrenceId, runId, state, reason };
  }

  /** Only a run that a firing of this schedule started. */
  getRun(id: string, runId: string): ScheduledRunView {
    // Throws for an unknown schedule, but a removed one still shows its runs.
    const { app_id: appId } = this.#store.row(id);
    const occurrence = this.#store.ofRun(id, runId);
    if (!occurrence) throw new EntryError('not_found');
    return this.#targets.get(appId, occurrence.target_kind, runId);
  }

  listTargets(appId?: string, cursor = '', limit = 10): TargetCatalog {
    requireLimit(limit, 20);
    return this.#apps.list(appId, cursor, limit);
  }

  async models(appId: string): Promise<ModelCatalog> {
    const app = this.#apps.get(appId);
    const models = await this.#targets.models(appId);
    // An answer for an app that was replaced during the wait is thrown away.
    this.#apps.requireSame(app);
    return models;
  }

  // What a paired phone asks.

  shellList(): ShellSchedule[] {
    // 100 is the most that `list` gives at once, which keeps the number of pages low.
    return shellSchedules((cursor) => this.list(undefined, cursor, 100));
  }

  async shellSetEnabled(id: string, enabled: boolean): Promise<{ enabled: boolean }> {
    // The phone sends no version, so the present one is taken. A change that comes during the
    // check is still refused.
    const saved = await this.setEnabled(id, enabled, this.#store.row(id).version);
    return { enabled: saved.enabled };
  }

  /**
   * Reads the last firing and perhaps its run too, so a list costs these lookups for each schedule
   * that it shows.
   */
  #view(row: ScheduleRow): ScheduleView {
    return scheduleView(row, this.#apps.obstacle(row), this.#store.last(row.id), this.#targets);
  }

  /**
   * A key that is used again with other content is refused, since the schedule found would not be
   * what was asked for.
   */
  #receipt(key: string, fingerprint: string): ScheduleRow | undefined {
    const row = this.#store.receipt(key);
    if (row && row.create_fingerprint !== fingerprint) {
      throw new EntryError('invalid_args', 'The request key has different input.');
    }
    return row;
  }

  /**
   * Tells three cases apart: an unknown id is not found, a removed schedule is unavailable, and
   * another version asks for a reload. A retired one passes, so that an edit can revive it.
   */
  #writable(id: string, expectedVersion: number): ScheduleRow {
    const row = this.#store.row(id);
    if (row.removed_at !== null) throw new EntryError('unavailable');
    if (row.version !== expectedVersion) {
      throw new EntryError('invalid_args', 'Schedule changed. Reload before saving.');
    }
    return row;
  }

  /**
   * Raises the version, on which `#writable` relies. Call it in the transaction that read the row,
   * or it could write over a newer one.
   */
  #save(row: ScheduleRow): ScheduleRow {
    const saved = { ...row, version: row.version + 1 };
    this.#store.put(saved);
    return saved;
  }

  #checkStored(row: ScheduleRow) {
    this.#requireAvailable(row);
    const { app_id: appId, definition_revision: definitionRevision, name, cron, time_zone: timeZone } = row;
    return this.#apps.check({ appId, definitionRevision, name, cron, timeZone, target: targetOf(row) });
  }

  #requireAvailable(row: ScheduleRow): void {
    if (this.#apps.obstacle(row)) throw new EntryError('unavailable');
  }

  /**
   * `added` is what the caller is about to store, or 0 when that is already in the count. Call it
   * in the transaction that writes, so that two requests cannot take the last place together.
   */
  #requireRoom(appId: string, added: number): void {
    if (this.#store.countLive(appId) + added > MAX_LIVE_SCHEDULES) {
      throw new EntryError('rate_limited', 'An app can have at most 64 schedules.');
    }
  }

  /** Once for all that changes in one go. */
  #publish(): void {
    if (this.#isPublishing || this.#isClosed) return;
    this.#isPublishing = true;
    queueMicrotask(() => {
      // Cleared before the listeners are called, so a change that one of them makes leads to
      // another notice.
      this.#isPublishing = false;
      // Asked again, since the service may have closed after the notice was queued.
      if (!this.#isClosed) this.#listeners.emit();
    });
  }
}

function requireArgs(name: 'scheduleAdmin.create' | 'scheduleAdmin.update', args: unknown): void {
  if (!matchesSchema(schedulesContracts[name].args, args)) throw new EntryError('invalid_args');
}

/**
 * Names what has to be allowed, which depends on whether the creator is the target app itself or
 * another.
 */
function missingAccess({ app_id: appId, app_name: appName, creator_app_id: creatorAppId }: ScheduleRow): string {
  const labels = actionsToSchedule(appId, creatorAppId).map(({ label }) => `"${label}"`);
  return `This schedule could not start anything. In Access, set ${labels.join(' and ')} of ${appName} to Allow for whoever made the schedule, Chat or an app.`;
}

function requireHeld(guard: Guard): void {
  if (!guard()) throw new EntryError('unauthorized');
}

function requireLimit(limit: number, max: number): void {
  // The integer check also refuses NaN and fractions, which the comparisons alone would let
  // through in part.
  if (!Number.isInteger(limit) || limit < 1 || limit > max) throw new EntryError('invalid_args');
}
