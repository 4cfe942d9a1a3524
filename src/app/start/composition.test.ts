/*
 * Drives `Composition` through installing, starting, closing and resetting with small made-up
 * modules, and `guardQuit` through a quit whose shutdown fails. Modules leave their traces in
 * arrays, and a recording logger keeps each line, so the tests compare whole sequences rather than
 * single calls. The helpers at the end build a fresh composition for each test that needs one.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { ModuleContext } from '../../platform/context/index.ts';
import { SETTINGS_SCHEMA } from '../../platform/db/schema.ts';
import type { Logger } from '../../platform/logging/index.ts';
import { EntryRegistry } from '../../platform/registry/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { Composition, type CompositionOptions } from './composition.ts';
import { guardQuit } from './quit-guard.ts';

test('modules install in the given order only, and a failed install uses up its place', async (t) => {
  const { composition, closed } = compose(t, { order: ['logging', 'db', 'access'] });
  // A refusal for the wrong name doesn't use up the place: `logging` can still install right after
  // it.
  await assert.rejects(install(composition, 'db'), { message: 'install order: db installs where logging is next' });
  await install(composition, 'logging');

  const failure = new Error('disk full');
  const failing = composition.install('db', () => Promise.reject(failure), { close: () => closed.push('db') });
  await assert.rejects(failing, failure);
  await assert.rejects(install(composition, 'db'), { message: 'install order: db installs where access is next' });
  await install(composition, 'access');
  await assert.rejects(install(composition, 'db'), { message: 'install order: db installs where no module is next' });

  // `db` had passed a close step, but its install failed before that step was registered, so
  // nothing is closed.
  await composition.close();
  assert.deepEqual(closed, []);
});

test('modules start in order and close once in reverse, whatever becomes of the others', async (t) => {
  const { composition, closed, log } = compose(t, { order: ['a', 'b', 'c', 'd', 'e'], closeLimitMs: 20 });
  const started: string[] = [];
  // Four ways to end: `a` succeeds, `b` never settles, `c` throws at once, and `d` rejects with a
  // plain string.
  const closeSteps: Record<string, () => unknown> = {
    a: () => closed.push('a'),
    b: () => new Promise(() => {}),
    c: () => {
      throw new Error('at once');
    },
    d: () => Promise.reject('later'),
  };
  for (const [name, close] of Object.entries(closeSteps)) {
    await composition.install(name, () => name, { start: (module) => started.push(module), close });
  }
  composition.start();
  assert.deepEqual(started, ['a', 'b', 'c', 'd']);

  // Closing runs `d`, `c`, `b`, `a`. Only `a` adds to `closed`, which shows that a rejection, a
  // throw and a hang before it don't keep it from its turn.
  const closing = composition.close();
  await composition.install('e', () => 'e', { close: () => closed.push('e') }); // too late to be closed
  // The very same promise, not merely an equal result, so the steps can't run a second time.
  assert.equal(composition.close(), closing);
  await closing;
  assert.deepEqual(closed, ['a']);
  assert.deepEqual(log.lines, [
    'error d shutdown failed: later',
    'error c shutdown failed: at once',
    'warn shutdown step b did not end within 20 ms; the next step runs',
  ]);
});

test('a module sees its own settings, its configuration and the open files', async (t) => {
  const { composition, databases } = compose(t, { order: ['zivra-account', 'models'] });
  const account = await composition.install('zivra-account', (it: ModuleContext<{ minutes: number }>) => it, {
    config: { minutes: 60 },
  });
  assert.equal(account.config.minutes, 60);
  assert.equal(account.testMode, null);
  assert.equal(composition.appTesting(), null);

  account.db.settings.set('zivra-account', 'a');
  account.db.settings.set('zivra-account.session', 'b');
  assert.equal(account.db.settings.get('zivra-account.session'), 'b');
  // The key begins with the same letters as the prefix `zivra-account`, but no dot follows them,
  // so it belongs to another owner.
  assert.throws(() => account.db.settings.get('zivra-accounts.session'), /outside the prefix/);

  const models = await composition.install('models', (it) => it, { settingsPrefix: 'ai' });
  assert.equal(models.db.settings.get('ai.index'), null);
  // With `ai` as its prefix, the module can no longer use keys under its own name.
  assert.throws(() => models.db.settings.get('models'), /outside the prefix ai/);

  assert.equal(models.db.chat.get(), databases.chat());
  // The setting is written on the connection that the transaction runs on, so the throw takes the
  // write back and the key reads as null again.
  const undone = () =>
    models.db.zivra.transaction(() => {
      models.db.settings.set('ai.index', '1');
      throw new Error('undo');
    });
  assert.throws(undone, /undo/);
  assert.equal(models.db.settings.get('ai.index'), null);
});

test('a test reset runs the steps of the application first, then those of the last module', async (t) => {
  const { composition } = compose(t, { order: ['browser', 'workspace'], testMode: true });
  const steps: string[] = [];
  await composition.install('browser', ({ testMode }) => {
    // Ends a turn later on purpose. Were the steps not awaited one by one, `browser B` would be
    // recorded before `browser A`.
    testMode?.onReset(async () => {
      await new Promise(setImmediate);
      steps.push('browser A');
    });
    testMode?.onReset(() => steps.push('browser B'));
  });
  await composition.install('workspace', ({ testMode }) => testMode?.onReset(() => steps.push('workspace')));
  composition.appTesting()?.onReset(() => steps.push('application'));
  await composition.reset();
  // The application's steps carry index 2, the length of the order, `workspace` has 1 and
  // `browser` 0. Sorting from high to low keeps equal indexes as registered, so A stays before B.
  assert.deepEqual(steps, ['application', 'workspace', 'browser A', 'browser B']);
});

test('the program quits once, after its shutdown, also when that fails', async () => {
  const { app } = createMemoryShell();
  const log = recordingLogger();
  // Settled by the test itself, so that the second quit arrives while the first shutdown is still
  // pending.
  const shutdown = Promise.withResolvers<void>();
  let shutdowns = 0;
  guardQuit(
    app,
    () => {
      shutdowns++;
      return shutdown.promise;
    },
    log,
  );

  app.quit();
  app.quit();
  assert.deepEqual([shutdowns, app.exitCode], [1, null]);

  shutdown.reject(new Error('stuck'));
  // Gives the handlers of the rejection a turn to run before the exit code is read.
  await new Promise(setImmediate);
  assert.deepEqual([shutdowns, app.exitCode], [1, 0]);
  assert.deepEqual(log.lines, ['info shutting down', 'error Shutdown failed: stuck']);
});

/**
 * All three database names lead to one in-memory file, closed when the test ends. The given
 * options are spread last and so replace the defaults.
 */
function compose(t: TestContext, options: Pick<CompositionOptions, 'order'> & Partial<CompositionOptions>) {
  const file = new Database(':memory:');
  t.after(() => file.close());
  file.exec(SETTINGS_SCHEMA);
  const databases = { zivra: () => file, chat: () => file, apps: () => file };
  const log = recordingLogger();
  const composition = new Composition({
    entries: { platform: new EntryRegistry(), cap: new EntryRegistry() },
    testMode: false,
    databases,
    ipc: createMemoryShell().ipc,
    closeLimitMs: 1_000,
    log,
    ...options,
  });
  return { composition, databases, log, closed: [] as string[] };
}

function install(composition: Composition, name: string): Promise<void> {
  return composition.install(name, () => {});
}

/**
 * Joins the level and the values with spaces, so `error('d shutdown failed:', 'later')` becomes
 * `error d shutdown failed: later`.
 */
function recordingLogger(): Logger & { lines: string[] } {
  const lines: string[] = [];
  const record =
    (level: string) =>
    (...values: unknown[]) =>
      void lines.push([level, ...values].join(' '));
  return {
    lines,
    trace: record('trace'),
    debug: record('debug'),
    info: record('info'),
    warn: record('warn'),
    error: record('error'),
  };
}
