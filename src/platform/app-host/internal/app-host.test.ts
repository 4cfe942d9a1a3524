/*
 * Checks in which order the host validates, registers, stops and unregisters an app, and what
 * remains when one of these steps fails. Each test builds its own host through start(), with two
 * recording services and real access data, so no state passes between tests. A test makes a step
 * fail by adding its text to a set, then compares the calls heard with what the host and access
 * report.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ConnectorManifest } from '../../access/index.ts';
import { createTestAccess } from '../../access/testing.ts';
import { EntryError } from '../../registry/index.ts';
import { testPackage } from '../testing.ts';
import { AppHost } from './app-host.ts';
import type { AppHostService } from './contract.ts';
import type { PackageSnapshot } from './package-snapshot.ts';

const MIB = 1_048_576;
const SCHEMA = { type: 'object' as const, properties: {}, required: [], additionalProperties: false as const };

function connector(id: string, verb: string): ConnectorManifest {
  // The action id joins both arguments: 'database' and 'read' give 'database.read', the form in
  // which a package requests it.
  const action = { id: `${id}.${verb}`, label: verb, kind: 'read', tools: [] } as const;
  return { id, name: id, description: '', icon: '', group: 'app-data', multiple: true, actions: [action] };
}

/** A host with two services, which tell what they are asked. */
function start() {
  const { access } = createTestAccess({
    connectors: [connector('database', 'read'), connector('scripts', 'run')],
    apps: [],
    connections: [],
  });
  const calls: string[] = [];
  const failing = new Set<string>();
  const call = (text: string) => {
    // Recorded before it may throw, so a failing call is heard too. The text names the service but
    // not the app, so one entry in the set fails that step for every app.
    calls.push(text);
    if (failing.has(text)) throw new EntryError('denied', text);
  };
  const service = (name: string): AppHostService => ({
    validate: () => call(`${name} validates`),
    // Asked without being recorded, so this question is missing from the expected lists.
    busy: () => failing.has(`${name} is busy`),
    register({ id }) {
      call(`${name} registers`);
      return {
        async stop() {
          // The suffix appears only while access still admits the app. A plain 'first stops' in an
          // expected list therefore proves that admission was withdrawn before the work was
          // stopped.
          call(`${name} stops${access.available(id) ? ' an admitted app' : ''}`);
        },
        unregister: () => call(`${name} unregisters`),
      };
    },
  });
  const stored = new Map<string, PackageSnapshot>();
  const read = (appId: string) => stored.get(appId)!;
  const host = new AppHost(access, [service('first'), service('second')], { read });
  const register = (snapshot: PackageSnapshot) => {
    // The host gets only an id and a revision and reads the package back through the store, so it
    // must be stored first.
    stored.set(snapshot.definition.id, snapshot);
    return host.registerStored(snapshot.definition.id, snapshot.revision);
  };
  // Empties the record, so each call tells only what happened since the one before.
  return { host, access, failing, register, heard: () => calls.splice(0) };
}

test('an app runs once every service has taken it, and is refused before any stops', async () => {
  const { host, access, register, heard } = start();
  const notes = testPackage({ actions: ['database.read'] });
  await register(notes);
  assert.deepEqual(heard(), ['first validates', 'second validates', 'first registers', 'second registers']);
  assert.equal(host.get('notes').definition, notes.definition);
  assert.equal(access.available('notes'), true);

  // Two calls at once share one ending: four steps are heard, not eight.
  await Promise.all([host.disable('notes'), host.disable('notes')]);
  assert.deepEqual(heard(), ['first stops', 'second stops', 'second unregisters', 'first unregisters']);
  assert.throws(() => host.get('notes'), { code: 'unauthorized' });
  assert.equal(access.hasRetainedIdentity('notes'), false);
  await host.disable('notes');
  assert.deepEqual(heard(), []);
});

test('an app is registered anew in place of the one that runs', async () => {
  const { host, register, heard } = start();
  await register(testPackage());
  heard();
  const changed = testPackage({ name: 'New notes' });
  await register(changed);
  assert.equal(host.get('notes').revision, changed.revision);
  // The first two places belong to the validation of the new package, so the running app is ended
  // only after both services have accepted its successor.
  assert.deepEqual(heard().slice(2, 6), ['first stops', 'second stops', 'second unregisters', 'first unregisters']);
});

/**
 * The connection belongs to 'scripts' and the action to 'database', so the two do not fit.
 */
const use = { connection: 'scripts:tasks', actions: ['database.read'] };
const refusals: { name: string; app?: Parameters<typeof testPackage>[0]; fails?: string; error: object }[] = [
  {
    name: 'an action that nobody offers',
    app: { actions: ['database.read', 'mail.send'] },
    error: { code: 'invalid_args', userMessage: 'Unknown requested action.' },
  },
  {
    name: 'an action on data of another kind',
    app: { actions: ['database.read'], uses: [use] },
    error: { code: 'invalid_args', userMessage: 'Invalid data use.' },
  },
  { name: 'what a service cannot host', fails: 'second validates', error: { userMessage: 'second validates' } },
  {
    name: 'a change during work',
    fails: 'second is busy',
    error: { code: 'unavailable', userMessage: 'This app has active work.' },
  },
];

for (const { name, app, fails = '', error } of refusals) {
  test(`the host refuses ${name}, and the app runs on as it was`, async () => {
    const { host, failing, register } = start();
    const running = testPackage();
    await register(running);
    // Added after the first registration, which the same failure would have stopped. The default
    // '' equals no recorded text, so in those cases the package alone causes the refusal.
    failing.add(fails);
    await assert.rejects(register(testPackage({ name: 'New notes', ...app })), error);
    assert.equal(host.get('notes').revision, running.revision);
  });
}

test('an app that a service does not take leaves nothing behind', async () => {
  const { host, access, failing, register, heard } = start();
  failing.add('second registers');
  await assert.rejects(register(testPackage()), { userMessage: 'second registers' });
  // Only the first service is undone: the second threw before it returned a registration, so there
  // is nothing of it to stop.
  assert.deepEqual(heard().slice(-3), ['second registers', 'first stops', 'first unregisters']);
  assert.equal(access.hasRetainedIdentity('notes'), false);
  failing.clear();
  await register(testPackage());
  assert(host.get('notes'));
});

test('an app whose work does not stop stays refused, and is stopped again', async () => {
  const { host, access, failing, register, heard } = start();
  await register(testPackage({ id: 'tasks' }));
  await register(testPackage());
  // Both apps are hit by this, which lets close() show that one failure does not keep the other
  // app admitted.
  failing.add('first stops');
  await assert.rejects(host.disable('notes'), { code: 'unavailable', userMessage: 'App cleanup failed.' });
  assert.equal(access.available('notes'), false);
  await assert.rejects(host.close(), { userMessage: 'App cleanup failed.' });
  assert.equal(access.available('tasks'), false, 'the others end all the same');
  failing.clear();
  heard();
  // The retry begins again with the first service and runs all four steps, even though the host
  // was already asked to close.
  await host.disable('notes');
  assert.deepEqual(heard(), ['first stops', 'second stops', 'second unregisters', 'first unregisters']);
});

test('an app owns a connection for each collection and one for all of them', async () => {
  const { access, register } = start();
  const collections = ['pages', 'tags'].map((name) => ({ name, schema: SCHEMA }));
  await register(testPackage({ collections }));
  await register(testPackage({ id: 'tasks', name: 'Tasks' }));
  // The comparison is exact, so it also shows that Tasks, registered without collections here,
  // adds no connection, not even one with the ref '*'.
  assert.deepEqual(
    access.connections().map(({ id, name, owner, ref }) => [id, name, owner, ref]),
    [
      ['database:notes:pages', 'Notes / pages', 'notes', 'pages'],
      ['database:notes:tags', 'Notes / tags', 'notes', 'tags'],
      ['database:notes', 'Notes', 'notes', '*'],
    ],
  );
});

test('running packages take at most 64 MiB, each counted once', async () => {
  const { register } = start();
  // Overrides the size alone and inherits the rest from a real package, so no large content is
  // needed.
  const sized = (id: string, byteLength: number) =>
    Object.create(testPackage({ id }), { byteLength: { value: byteLength } });
  await register(sized('notes', 60 * MIB));
  // Takes the place of the first 60 MiB. Counted twice, the sum would be 120 MiB and this call
  // would be refused.
  await register(sized('notes', 60 * MIB));
  // 60 MiB and 4 MiB plus one byte are one byte too many. The next call reaches exactly 64 MiB and
  // passes, so the limit is inclusive and the refused package holds no space.
  await assert.rejects(register(sized('tasks', 4 * MIB + 1)), { code: 'rate_limited' });
  await register(sized('tasks', 4 * MIB));
});
