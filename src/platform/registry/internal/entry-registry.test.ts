import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EmptyArgs, type Entry } from './entry.ts';
import { EntryRegistry, type RegistryChange } from './entry-registry.ts';

const LONGEST = `a.${'b'.repeat(62)}`;

const cases: { name: string; entry: object; reason?: string }[] = [
  { name: 'the longest name', entry: { name: LONGEST } },
  { name: 'digits and capitals inside a name', entry: { name: 'chat2.sendNow.x' } },
  { name: 'a longer name', entry: { name: `${LONGEST}b` }, reason: 'invalid name' },
  { name: 'a name without a dot', entry: { name: 'chat' }, reason: 'invalid name' },
  { name: 'a capital at the start', entry: { name: 'Chat.send' }, reason: 'invalid name' },
  { name: 'two dots in a row', entry: { name: 'chat..send' }, reason: 'invalid name' },
  { name: 'a dot at the end', entry: { name: 'chat.send.' }, reason: 'invalid name' },
  { name: 'an underscore', entry: { name: 'chat.send_now' }, reason: 'invalid name' },
  { name: 'a line break at the end', entry: { name: 'chat.send\n' }, reason: 'invalid name' },
  { name: 'a name that is taken', entry: { name: 'taken.name' }, reason: 'duplicate name' },
  { name: 'a name of the same batch', entry: { name: 'same.batch' }, reason: 'duplicate name' },
  { name: 'no owner', entry: { owner: '' }, reason: 'needs an owner' },
  { name: 'an access binding without an action', entry: { access: { action: '' } }, reason: 'needs an access action' },
  { name: 'app scope alone', entry: { appScoped: true } },
  {
    name: 'app scope that is off',
    entry: { appScoped: false },
    reason: 'app scope cannot have an Access or remote binding',
  },
  {
    name: 'app scope beside an access binding',
    entry: { appScoped: true, access: { action: 'web.read' } },
    reason: 'app scope cannot have an Access or remote binding',
  },
  {
    name: 'app scope beside a remote binding',
    entry: { appScoped: true, remote: { since: 1, limits: {} } },
    reason: 'app scope cannot have an Access or remote binding',
  },
];

for (const { name, entry, reason } of cases) {
  test(`${name} is ${reason ? 'refused, with the whole batch' : 'accepted'}`, () => {
    const registry = new EntryRegistry();
    registry.register([makeEntry({ name: 'taken.name' })]);
    const changes = recordChanges(registry);
    const last = makeEntry(entry);
    const register = () => registry.register([makeEntry({ name: 'same.batch' }), last]);

    if (!reason) {
      register();
      assert.equal(registry.get(last.name), last);
      return;
    }
    assert.throws(register, { message: `entry ${last.name}: ${reason}` });
    assert.deepEqual(namesOf(registry), ['taken.name']);
    assert.deepEqual(changes, []);
  });
}

test('a batch that the hook refuses changes nothing', () => {
  const registry = new EntryRegistry({
    validate() {
      throw new Error('not in the bundle');
    },
  });
  assert.throws(() => registry.register([makeEntry({ name: 'a.b' })]), { message: 'not in the bundle' });
  assert.deepEqual(namesOf(registry), []);
});

test('unregistering removes the own entries once, and tells the listeners', () => {
  const registry = new EntryRegistry();
  const changes = recordChanges(registry);
  const first = registry.register([makeEntry({ name: 'a.one' }), makeEntry({ name: 'a.two' })]);
  const empty = registry.register([]);
  first.unregister();
  registry.register([makeEntry({ name: 'a.one' })]);
  first.unregister();
  empty.unregister();

  assert.deepEqual(namesOf(registry), ['a.one']);
  assert.deepEqual(changes, [
    { added: ['a.one', 'a.two'], removed: [] },
    { added: [], removed: [] },
    { added: [], removed: ['a.one', 'a.two'] },
    { added: ['a.one'], removed: [] },
  ]);
});

test('a sealed registry keeps its entries and still answers', () => {
  const registry = new EntryRegistry();
  const handle = registry.register([makeEntry({ name: 'a.one' })]);
  registry.seal();
  assert.throws(() => registry.register([]), { message: 'registry is sealed' });
  assert.throws(() => handle.unregister(), { message: 'registry is sealed' });

  registry.assertRegistered([]);
  registry.assertRegistered(['a.one']);
  assert.throws(() => registry.assertRegistered(['b.two', 'a.one', 'b.one']), {
    message: 'entries not registered: b.two, b.one',
  });
});

function makeEntry(fields: object): Entry {
  return { name: 'new.entry', kind: 'read', owner: 'test', args: EmptyArgs, result: EmptyArgs, read, ...fields };
}

function read(): object {
  return {};
}

function recordChanges(registry: EntryRegistry): RegistryChange[] {
  const changes: RegistryChange[] = [];
  registry.onChange((change) => changes.push(change));
  return changes;
}

function namesOf(registry: EntryRegistry): string[] {
  return registry.list().map((entry) => entry.name);
}
