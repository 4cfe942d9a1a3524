import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestAccess } from '../../access/testing.ts';
import type { Invocation } from '../../registry/index.ts';
import type { NativePermission, NativeReadOperation } from './native-source.ts';
import { NativeSources } from './native-sources.ts';

const CONNECTOR = {
  id: 'agenda',
  name: 'Agenda',
  description: '',
  icon: 'calendar',
  group: 'data',
  multiple: true,
  actions: [
    { id: 'agenda.read', label: 'Read', kind: 'read', tools: [] },
    { id: 'agenda.write', label: 'Write', kind: 'write', tools: [] },
  ],
} as const;

const ENABLED = 'native-sources.enabled';

function open(stored: Record<string, string> = {}, run: NativeReadOperation['run'] = async (input) => input) {
  const values = new Map(Object.entries(stored));
  const settings = {
    get: (key: string) => values.get(key) ?? null,
    set: (key: string, value: string) => void values.set(key, value),
    delete: (key: string) => void values.delete(key),
  };
  const { access } = createTestAccess({ connectors: [CONNECTOR], apps: [], connections: [] });
  const service = new NativeSources(settings, access, 100);
  const system = { permission: 'not-requested' as NativePermission, answer: Promise.withResolvers<void>() };
  const source = {
    id: 'calendar',
    name: 'Calendar',
    connectorId: 'agenda',
    status: () => system.permission,
    request: () => system.answer.promise,
    operations: { list: { action: 'agenda.read', run } },
  };
  const view = () => service.state().sources[0]!;
  const invocation = (): Invocation => ({
    resource: { action: 'agenda.read', connectionId: `agenda:${service.state().device.id}` },
    signal: new AbortController().signal,
    isLive: () => true,
  });
  const read = (input: unknown = {}, by: Invocation | null = invocation()) =>
    service.read({ sourceId: 'calendar', operation: 'list', input, invocation: by ?? undefined });
  return { access, service, source, system, values, view, read, invocation };
}

const settled = () => new Promise(setImmediate);

test('a source is a resource while the user wants it and the system allows it', async () => {
  const { access, service, source, system, values, view } = open();
  service.register(source);
  service.connect('calendar');
  assert.equal(view().pending, true);
  assert.throws(() => service.connect('calendar'), { userMessage: 'System permission is still pending.' });
  system.permission = 'granted';
  system.answer.resolve();
  await settled();
  assert.deepEqual([view().connected, view().pending, values.get(ENABLED)], [true, false, '["calendar"]']);
  const [connection] = access.connections('agenda');
  assert.deepEqual([connection?.name, connection?.isDefault], ['Calendar · This device', true]);

  system.permission = 'denied';
  service.refresh();
  assert.deepEqual([view().connected, view().enabled, access.connections('agenda')], [false, true, []]);
  assert.throws(() => service.connect('calendar'), { userMessage: 'Allow access in system settings, then connect.' });
  system.permission = 'granted';
  service.refresh();
  assert.deepEqual(access.connections('agenda'), [connection]);
  service.disconnect('calendar');
  assert.deepEqual([view().connected, values.get(ENABLED)], [false, '[]']);
});

test('an answer of the system that comes after the user has left the source connects nothing', async () => {
  const { service, source, system, view } = open();
  service.register(source);
  service.connect('calendar');
  service.disconnect('calendar');
  system.permission = 'granted';
  system.answer.resolve();
  await settled();
  assert.deepEqual([view().enabled, view().pending, view().error], [false, false, null]);
});

test('a refused or failed request says so', async () => {
  const { service, source, system, view } = open();
  service.register(source);
  service.connect('calendar');
  system.answer.resolve();
  await settled();
  assert.equal(view().error, 'System access was not granted.');
  system.answer = Promise.withResolvers();
  service.connect('calendar');
  system.answer.reject(new Error('crashed'));
  await settled();
  assert.equal(view().error, 'System access could not be connected.');
});

test('a listener that fails hears no more, and the others still do', () => {
  const { service, source } = open();
  const heard: string[] = [];
  service.onChange(() => {
    heard.push('broken');
    throw new Error('closed');
  });
  service.onChange(() => heard.push('sound'));
  service.register(source);
  service.disconnect('calendar');
  assert.deepEqual(heard, ['broken', 'sound', 'sound']);
});

function connected(run?: NativeReadOperation['run']) {
  const opened = open({ [ENABLED]: '["calendar"]' }, run);
  opened.system.permission = 'granted';
  opened.service.register(opened.source);
  return opened;
}

test('a read needs the action on this very resource, and gets copies', async () => {
  const { read, invocation } = connected();
  const input = { from: [1] };
  const result = await read(input);
  assert.deepEqual(result, input);
  assert.notEqual((result as typeof input).from, input.from);
  const other = invocation();
  for (const by of [
    null,
    { ...other, resource: { ...other.resource!, action: 'agenda.write' } },
    { ...other, resource: { ...other.resource!, connectionId: 'agenda:other' } },
    { ...other, isLive: () => false },
  ]) {
    await assert.rejects(read({}, by), { code: 'unauthorized' });
  }
  for (const bad of [[], 'text', { text: 'x'.repeat(8_200) }]) {
    await assert.rejects(read(bad), { userMessage: 'Native read input must be bounded JSON.' });
  }
});

test('a read stops with its permission, its time and its caller, but the next waits for its end', async () => {
  const work = Promise.withResolvers<unknown>();
  const { service, system, read } = connected(() => work.promise);
  const stopped = { code: 'unavailable', userMessage: 'Native read failed or was stopped.' };
  const first = assert.rejects(read(), stopped);
  system.permission = 'denied';
  service.refresh();
  system.permission = 'granted';
  service.refresh();
  await first;
  await assert.rejects(read(), { code: 'rate_limited', userMessage: 'A native read is still active.' });
  work.resolve({});
  await settled();
  assert.deepEqual(await read(), {});
});

for (const { what, run, text } of [
  { what: 'takes too long', run: () => new Promise(() => {}), text: 'Native read failed or was stopped.' },
  { what: 'fails', run: () => Promise.reject(new Error('/Users/ada')), text: 'Native read failed.' },
  { what: 'is too large', run: async () => 'x'.repeat(2 ** 20), text: 'Native read failed or was stopped.' },
]) {
  test(`a result that ${what}`, () => assert.rejects(connected(run).read(), { userMessage: text }));
}

test('what was stored is checked, and what is registered too', () => {
  assert.throws(() => open({ 'native-sources.deviceId': 'X' }), { message: 'Invalid native device identity' });
  assert.throws(() => open({ [ENABLED]: '["a","a"]' }), { message: 'Invalid native source state' });
  const { service, source } = open();
  const list = { action: 'agenda.write', run: async () => ({}) };
  assert.throws(() => service.register({ ...source, operations: { list } }), {
    message: 'Invalid native read operation',
  });
  for (const wrong of [{ id: 'A' }, { name: ' ' }, { connectorId: 'unknown' }]) {
    assert.throws(() => service.register({ ...source, ...wrong }), { message: 'Invalid native source registration' });
  }
  service.register(source);
  assert.throws(() => service.register({ ...source, id: 'other' }), { message: 'Invalid native source registration' });
});
