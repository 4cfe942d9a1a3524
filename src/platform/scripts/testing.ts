/*
 * Sets up a script service for tests, with an in-memory database and a sandbox that runs a
 * function of the test in place of a script. `startScripts` registers one fixed app and returns
 * the service together with a log of the calls its sandbox receives. Tests send what
 * `scriptRequest` builds and wait with `until` for the run to reach a state.
 */
import { randomUUID } from 'node:crypto';
import Database from 'better-sqlite3-multiple-ciphers';
import { Listeners } from '../../shared/listeners.ts';
import type { ScriptRunView } from '../../shared/sdk/index.ts';
import type { PackageDefinition } from '../app-host/index.ts';
import type { Connection } from '../db/index.ts';
import { InteractionService } from '../interactions/index.ts';
import { INTERACTIONS_SCHEMA } from '../interactions/testing.ts';
import type { SandboxHandle, SandboxOptions } from '../sandbox/index.ts';
import { type ScriptRequest, ScriptService, type ScriptServiceDeps } from './internal/script-service.ts';
import { SCRIPTS_SCHEMA } from './schema.ts';

export const MAX_TEXT = 65_536;

type Script = PackageDefinition['scripts'][number];

/**
 * `text` may be missing, but no other property is accepted.
 */
const schema = (maxLength: number): Script['inputSchema'] => ({
  type: 'object',
  properties: { text: { type: 'string', maxLength } },
  required: [],
  additionalProperties: false,
});

export const SCRIPT_APP: PackageDefinition = {
  formatVersion: 2,
  id: 'notes',
  name: 'Notes',
  actions: [],
  profiles: [],
  collections: [],
  views: [],
  scripts: [{ name: 'count', entry: 'count.js', inputSchema: schema(MAX_TEXT), resultSchema: schema(MAX_TEXT) }],
};

/**
 * A fresh request key makes each call a new request; a test that repeats one passes its own key.
 */
export const scriptRequest = (rest: Partial<ScriptRequest> = {}): ScriptRequest => ({
  script: 'count',
  definitionRevision: 'r1',
  input: { text: 'Ada' },
  requestKey: randomUUID(),
  ...rest,
});

/**
 * `interrupted` is not among these, so a test that waits for it must give its own condition to
 * `until`.
 */
const hasEnded = ({ state }: ScriptRunView) => ['completed', 'cancelled', 'failed'].includes(state);
/** What the script does in its sandbox. */
export type Guest = (options: SandboxOptions) => unknown;

/** The service with the app `notes`, whose scripts do what the test says. The user is called Ada. */
export function startScripts(guest: Guest, rest: Partial<ScriptServiceDeps> = {}, db = openDb()) {
  const unavailable = new Set<string>();
  const accessChanges = new Listeners();
  const seen: string[] = [];
  const redact = (text: string) => text.replaceAll('Ada', '__PII_FIRST_NAME__');
  const interactions = new InteractionService(db, {
    key: Buffer.alloc(32),
    redact,
    // `service` is defined further down. The arrow function reads it only when called, which must
    // not happen before that definition has run.
    live: (appId, runId) => service.live(appId, runId),
  });
  // `rest` is spread last, so a test can replace any of these parts; with a sandbox of its own,
  // `guest` is not used.
  const service: ScriptService = new ScriptService({
    db,
    key: Buffer.alloc(32),
    interactions,
    redact,
    available: (appId) => !unavailable.has(appId),
    onAccessChange: (listener) => accessChanges.listen(listener),
    children: { children: () => [], async settleChildren() {} },
    sandbox: {
      create(_appId, options) {
        const ready = Promise.resolve();
        // Registered before the handle is returned, so the guest starts ahead of whatever the
        // service attaches to `ready`. What it returns is not used.
        ready.then(() => guest(options));
        return {
          ready,
          // Kept in the order of the calls, so that tests can check how a sandbox is shut down.
          // `drain` leaves no entry.
          quiesce: () => seen.push('quiesce'),
          abort: () => seen.push('abort'),
          async drain() {},
          async close() {
            seen.push('close');
          },
        } as Partial<SandboxHandle> as SandboxHandle;
      },
    },
    cancelMs: 0,
    ...rest,
  });
  const registration = service.register(SCRIPT_APP, 'r1');
  return {
    db,
    service,
    interactions,
    registration,
    seen,
    disable(appId: string) {
      // Comes before the event, so that listeners which ask about the app already find it
      // unavailable.
      unavailable.add(appId);
      accessChanges.emit();
    },
    /** The run once it is as the test needs it. */
    until(runId: string, isReached: (run: ScriptRunView) => boolean = hasEnded): Promise<ScriptRunView> {
      const { promise, resolve } = Promise.withResolvers<ScriptRunView>();
      const look = () => {
        const run = service.history(SCRIPT_APP.id, runId);
        if (isReached(run)) resolve(run);
      };
      // Listens before the first look, so no change slips by between the two. The look that
      // follows covers a run that is already there. If the condition is never met, the promise
      // stays open.
      const stop = service.onChange(look);
      look();
      return promise.finally(stop);
    },
  };
}

function openDb(): Connection {
  const db = new Database(':memory:');
  db.pragma('foreign_keys = ON');
  return db.exec(SCRIPTS_SCHEMA + INTERACTIONS_SCHEMA);
}
