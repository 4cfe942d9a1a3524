import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext, type TestContext } from '../../../platform/context/testing.ts';
import { DesktopDispatcher } from '../../../platform/ingress/ipc/index.ts';
import type { UserProfile } from '../../../shared/sdk/index.ts';
import { PROFILE_CONNECTION, PROFILE_CONNECTOR } from '../connector.ts';
import { PROFILE_SCHEMA } from '../schema.ts';
import { install } from './install.ts';
import { mapTexts } from './stored-texts.ts';

const app = { description: '', connectors: ['profile'] };
let ctx: TestContext;
let createRedactor: ReturnType<typeof install>['createRedactor'];
let dispatcher: DesktopDispatcher;
let access: ReturnType<typeof createTestAccess>['access'];

beforeEach(() => {
  const test = createTestAccess({
    connectors: [PROFILE_CONNECTOR],
    connections: [PROFILE_CONNECTION],
    apps: [
      { ...app, id: 'profile', name: 'Profile' },
      { ...app, id: 'jobs', name: 'Jobs' },
    ],
  });
  const { db } = test;
  ({ access } = test);
  db.exec(PROFILE_SCHEMA);
  ctx = createTestContext('profile', { db: () => db, isTestMode: true });
  ({ createRedactor } = install(ctx));
  dispatcher = new DesktopDispatcher({ ...ctx.entries, access, confirm: async () => true, warn: assert.fail });
});

/** As the profile page calls, or as an agent of another app. */
async function call<Result>(name: string, args: Record<string, unknown> = {}, appId = 'profile'): Promise<Result> {
  const answer = await dispatcher.call({ bridge: 'cap', appId, name, args });
  assert.ok(answer.ok, JSON.stringify(answer));
  return answer.result as Result;
}

const read = async () => (await call<{ profile: UserProfile | null }>('profile.get')).profile;
const save = (profile: UserProfile, appId?: string) =>
  call<UserProfile>('profile.update', { profile, expectedVersion: profile.version, requestKey: randomUUID() }, appId);

test('the profile page makes the profile, reads it and saves it', async () => {
  assert.equal(await read(), null);
  const profile = await call<UserProfile>('profile.ensure');
  assert.deepEqual(await read(), profile);
  const saved = await save({ ...profile, fields: profile.fields.slice(0, 3) });
  assert.equal(saved.version, 1);
  assert.deepEqual(await read(), saved);
});

test('an app that may not read the profile gets none of it by saving', async () => {
  await ctx.reset();
  access.setLevel('jobs', PROFILE_CONNECTION.id, 'profile.read', 'off');
  for (const name of ['profile.get', 'profile.ensure']) {
    const answer = await dispatcher.call({ bridge: 'cap', appId: 'jobs', name, args: {} });
    assert.deepEqual(answer, { ok: false, code: 'unauthorized' }, name);
  }
});

test('an app whose update wants the profile does not read it once the Profile app is on again', () => {
  const { access } = createTestAccess({ connectors: [PROFILE_CONNECTOR], connections: [PROFILE_CONNECTION], apps: [] });
  const notes = { ...app, id: 'notes', name: 'Notes', actions: ['profile.read'] };
  access.limitNewActions(notes, [], false);
  access.register({ apps: [notes, { ...app, id: 'profile', name: 'Profile' }] });
  assert.equal(access.check('notes', PROFILE_CONNECTION.id, 'profile.read'), 'off');
});

test('a test reset gives the same applicant each time', async () => {
  await ctx.reset();
  const first = await read();
  assert.equal(first?.fields.length, 31);
  await save({ ...first, fields: [] });
  await ctx.reset();
  assert.deepEqual({ ...(await read()), version: 0 }, { ...first, version: 0 });
});

test('a profile that an agent reads and saves back whole stays as it is', async () => {
  await ctx.reset();
  const seeded = (await read())!;
  const address = seeded.fields.find((it) => it.label === 'Address')!;
  const profile = await save({
    ...seeded,
    defaultResumeMarkdown: '# AVERY LINDGROVE\n415-555-0132',
    fields: [
      ...seeded.fields,
      { ...address, id: 'second', label: 'Second Address', value: { ...(address.value as object), city: 'Fresno' } },
    ],
  });
  const redactor = createRedactor();
  const seen = mapTexts(profile, (text) => redactor.redact(text));
  assert.doesNotMatch(JSON.stringify(seen), /avery|lindgrove|555-0132|fresno|redwood/i);

  const back = mapTexts(seen, (text) => redactor.restore(text));
  const { updatedAt, version, ...saved } = await save(back, 'jobs');
  assert.deepEqual({ ...profile, ...saved }, profile);

  const edited = mapTexts(await read(), (text) => text.replace('they/them', 'she/her'));
  assert.ok(edited);
  assert.deepEqual((await save(edited, 'jobs')).fields, edited.fields);
});
