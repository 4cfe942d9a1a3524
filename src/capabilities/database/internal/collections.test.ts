import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { type Connection, clearAllTables } from '../../../platform/db/index.ts';
import type { AppDefinition } from '../../../shared/sdk/index.ts';
import { DATABASE_CONNECTOR } from '../connector.ts';
import { COLLECTION_TABLES_SCHEMA, COLLECTIONS_SCHEMA } from '../schema.ts';
import { CollectionService } from './collection-service.ts';
import type { CollectionDefinition, CollectionRecord } from './collection-table.ts';

type Properties = CollectionDefinition['schema']['properties'];
type Body = CollectionRecord['body'];

const NOTES = 'database:ab:notes';
const TEXT = { type: 'string', maxLength: 20 } as const;
const invalid = { code: 'invalid_args' };
const refusedSchema = { code: 'invalid_args', userMessage: 'Invalid collection table or retained schema.' };

function openDb(): Connection {
  const db = new Database(':memory:');
  db.pragma('foreign_keys = ON');
  return db.exec(COLLECTIONS_SCHEMA + COLLECTION_TABLES_SCHEMA);
}

function app(id: string, properties: Properties, required: string[] = [], collections = ['notes']): AppDefinition {
  const schema = { type: 'object', properties, required, additionalProperties: false } as const;
  return {
    formatVersion: 1,
    id,
    name: id,
    actions: [],
    profiles: [],
    collections: collections.map((name) => ({ name, schema })),
  };
}

/** The service with the app `ab` and its collection `notes`. The app `reader` asks before it reads there. */
function started(properties: Properties = { title: TEXT }, required: string[] = []) {
  const db = openDb();
  const { access } = createTestAccess({ apps: [], connectors: [DATABASE_CONNECTOR], connections: [] });
  access.register({
    apps: ['ab', 'reader'].map((id) => ({ id, name: id, description: '', connectors: ['database'] })),
  });
  const notes = { id: NOTES, connectorId: 'database', name: 'Notes', owner: 'ab', ref: 'notes', isDefault: false };
  access.registerOwnedConnections('ab', [notes]);
  access.setLevel('reader', NOTES, 'database.read', 'ask');
  const service = new CollectionService(() => db, access);
  const registration = service.register(app('ab', properties, required));
  const put = (id: string, expectedRevision: number, body: Body = {}, requestKey: string = randomUUID()) =>
    service.put('ab', { connection: NOTES, id, expectedRevision, requestKey, body });
  const remove = (id: string, expectedRevision: number, requestKey: string = randomUUID()) =>
    service.delete('ab', { connection: NOTES, id, expectedRevision, requestKey });
  return { db, access, service, registration, put, remove };
}

const wide = (count: number): Properties =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`f${i}`, TEXT]));

const schemas: { name: string; properties: Properties; refused?: true }[] = [
  { name: 'no fields', properties: {} },
  { name: '32 fields', properties: wide(32) },
  { name: '33 fields', properties: wide(33), refused: true },
  { name: 'a quote in a key', properties: { 'a"b': TEXT } },
  { name: 'keys that differ only in case', properties: { Name: TEXT, name: TEXT }, refused: true },
  { name: 'a key of the table itself', properties: { __id: TEXT }, refused: true },
  { name: 'a key of the engine', properties: { ROWID: TEXT }, refused: true },
  { name: 'an empty key', properties: { '': TEXT }, refused: true },
  { name: 'a key with half a character', properties: { '\ud800': TEXT }, refused: true },
];

for (const { name, properties, refused } of schemas) {
  test(`a schema with ${name} is ${refused ? 'refused' : 'installed, and again'}`, () => {
    const { service } = started();
    const definition = app('other', properties);
    if (refused) return assert.throws(() => service.register(definition), refusedSchema);
    service.register(definition);
    service.register(definition);
  });
}

test('the text of a table stays as it is stored in the files of users', () => {
  const number = { type: 'number', minimum: -1e-7, maximum: 1e21 } as const;
  const { db } = started({ b: { ...TEXT, minLength: 1 }, C: number, a: { type: 'boolean' }, d: { type: 'null' } }, [
    'b',
    'd',
  ]);
  assert.equal(
    db.prepare("SELECT sql FROM sqlite_master WHERE name = 'app__ab__notes'").pluck().get(),
    `CREATE TABLE "app__ab__notes" (
      __id TEXT PRIMARY KEY NOT NULL,
      __revision INTEGER NOT NULL CHECK (__revision > 0),
      __created_at INTEGER NOT NULL, __updated_at INTEGER NOT NULL,
      __present INTEGER NOT NULL CHECK (__present BETWEEN 0 AND 15 AND (__present & 10) = 10)
      , ${[
        '"a" INTEGER CHECK ((NOT ((__present & 1) != 0) AND "a" IS NULL) OR (((__present & 1) != 0) AND ("a" IS NOT NULL AND "a" IN (0, 1))))',
        '"b" TEXT NOT NULL CHECK ((NOT ((__present & 2) != 0) AND "b" IS NULL) OR (((__present & 2) != 0) AND ("b" IS NOT NULL AND zivra_string_valid(CAST("b" AS BLOB), 1, 20) = 1)))',
        '"C" REAL CHECK ((NOT ((__present & 4) != 0) AND "C" IS NULL) OR (((__present & 4) != 0) AND ("C" IS NOT NULL AND "C" BETWEEN -1e-7 AND 1e+21)))',
        '"d" ANY CHECK ((NOT ((__present & 8) != 0) AND "d" IS NULL) OR (((__present & 8) != 0) AND ("d" IS NULL)))',
      ].join(', ')}
    ) STRICT`,
  );
});

test('a record reads back as it was written, and nothing else is stored', () => {
  const number = { type: 'number', minimum: 0, maximum: 9 } as const;
  const { db, service, put } = started({
    text: { type: 'string', maxLength: 1 },
    long: TEXT,
    number,
    yes: { type: 'boolean' },
    none: { type: 'null' },
  });
  const bodies: Body[] = [
    {},
    { none: null },
    { text: '👩‍👩‍👧‍👦', number: 0.5, yes: false },
    { long: '\ufeffa\0b', number: 9, yes: true, none: null },
    { long: '' },
  ];
  for (const [index, body] of bodies.entries()) {
    put(`r${index}`, 0, body);
    assert.deepEqual(service.get('ab', NOTES, `r${index}`).record?.body, body);
  }
  const refused: Body[] = [{ text: 'ab' }, { number: 10 }, { yes: null }, { more: 1 }, { long: '\ud800' }];
  for (const body of refused) {
    assert.throws(() => put('bad', 0, body), invalid, JSON.stringify(body));
  }
  assert.equal(service.get('ab', NOTES, 'bad').record, null);
  const past = "UPDATE app__ab__notes SET text = 'ab', __present = __present | 16 WHERE __id = 'r0'";
  assert.throws(() => db.exec(past), /CHECK constraint failed/);
});

test('a revision counts on across deletions, and a stale one changes nothing', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: 1000 });
  const { service, put, remove } = started();
  const record = (revision: number, updatedAt: number) => ({ id: 'a', revision, body: {}, createdAt: 1000, updatedAt });
  assert.deepEqual(remove('a', 0), { state: 'absent', revision: 0 });
  assert.deepEqual(put('a', 0), { state: 'written', record: record(1, 1000) });
  assert.deepEqual(put('a', 0), { state: 'conflict', revision: 1 });
  t.mock.timers.tick(5);
  assert.deepEqual(put('a', 1), { state: 'written', record: record(2, 1005) });
  assert.deepEqual(remove('a', 1), { state: 'conflict', revision: 2 });
  assert.deepEqual(remove('a', 2), { state: 'deleted', revision: 3 });
  assert.deepEqual(remove('a', 3), { state: 'absent', revision: 3 });
  assert.deepEqual(put('a', 0), { state: 'conflict', revision: 3 });
  assert.deepEqual(put('a', 3), { state: 'written', record: record(4, 1005) });
  assert.deepEqual(service.get('ab', NOTES, 'a'), { record: record(4, 1005) });
});

test('a repeated request gets its first result, and its key serves no other', () => {
  const { put, remove } = started();
  const key = randomUUID();
  const first = put('a', 0, { title: 'x' }, key);
  put('a', 1, { title: 'y' });
  assert.deepEqual(put('a', 0, { title: 'x' }, key), first);
  assert.throws(() => put('a', 0, { title: 'z' }, key), invalid);
  assert.deepEqual(remove('a', 2, key), { state: 'deleted', revision: 3 });
});

test('receipts hold no text of a record, also those of older versions', async () => {
  const { db, service, put } = started();
  const results = db.prepare('SELECT result FROM app_record_receipts').pluck();
  const key = randomUUID();
  const first = put('a', 0, { title: 'secret' }, key);
  assert.doesNotMatch(String(results.all()), /secret/);

  db.prepare('UPDATE app_record_receipts SET result = ?').run(JSON.stringify(first));
  db.exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 120)
    INSERT INTO app_record_receipts SELECT app_id, operation, connection_id, i, '', result FROM app_record_receipts, n`);
  service.register(app('ab', { title: TEXT }));
  for (let turn = 0; turn < 10; turn++) await setImmediate();
  assert.equal(results.all().length, 121);
  assert.doesNotMatch(String(results.all()), /secret/);
  assert.deepEqual(put('a', 0, { title: 'secret' }, key), first);
});

test('pages follow one another in the order of the ids, for the app and the collection that began', () => {
  const { service, put, remove } = started();
  for (const id of ['e', 'é', 'a', 'B', 'c']) put(id, 0);
  const ids = (page: { records: { id: string }[] }) => page.records.map(({ id }) => id);
  const first = service.list('ab', NOTES, '', 2);
  assert.deepEqual(ids(first), ['B', 'a']);
  remove('a', 1);
  const second = service.list('ab', NOTES, first.nextCursor!, 2);
  assert.deepEqual(ids(second), ['c', 'e']);
  const third = service.list('ab', NOTES, second.nextCursor!, 1);
  assert.deepEqual([ids(third), third.nextCursor], [['é'], null]);
  const foreign = Buffer.from(JSON.stringify(['ab', 'database:ab:other', 'a'])).toString('base64url');
  assert.throws(() => service.list('reader', NOTES, first.nextCursor!), invalid);
  for (const cursor of [foreign, 'x']) assert.throws(() => service.list('ab', NOTES, cursor), invalid);
  for (const limit of [0, 1.5, 101]) assert.throws(() => service.list('ab', NOTES, undefined, limit), invalid);
});

test('a search takes the text as it stands, in text fields only', async () => {
  const { service, put } = started({ a: TEXT, b: TEXT, n: { type: 'number', minimum: 0, maximum: 999 } });
  put('1', 0, { a: 'at 50% off' });
  put('2', 0, { b: '500', n: 50 });
  put('3', 0, { b: 'a_B\\' });
  const found = async (query: string) => (await service.find('ab', NOTES, query)).records.map(({ id }) => id);
  assert.deepEqual(await found(' 50% '), ['1']);
  assert.deepEqual(await found('50'), ['1', '2']);
  assert.deepEqual(await found('A_b\\'), ['3']);
  for (const query of ['  ', 'x'.repeat(201)]) await assert.rejects(service.find('nobody', NOTES, query), invalid);
});

test('a search goes through the whole collection in steps, while the app may search', async () => {
  const { access, service, put } = started();
  access.setLevel('reader', NOTES, 'database.find', 'ask');
  const ids = Array.from({ length: 50 }, (_, index) => `r${index + 10}`);
  for (const id of ids) put(id, 0, { title: id > 'r55' ? 'late' : 'early' });
  const find = async (limit: number) =>
    (await service.find('reader', NOTES, 'LATE', limit)).records.map(({ id }) => id);
  assert.deepEqual(await find(50), ['r56', 'r57', 'r58', 'r59']);
  assert.deepEqual(await find(2), ['r56', 'r57']);
  const search = find(50);
  access.setLevel('reader', NOTES, 'database.find', 'off');
  await assert.rejects(search, { code: 'unauthorized' });
});

test('an app reaches only registered collections, and none where its level is off', () => {
  const { access, service, registration } = started();
  assert.deepEqual(service.tables('ab'), [{ name: 'notes', connection: NOTES, fields: ['title'] }]);
  assert.deepEqual(service.get('reader', NOTES, 'a'), { record: null });
  access.setLevel('reader', NOTES, 'database.read', 'off');
  assert.throws(() => service.get('reader', NOTES, 'a'), { code: 'unauthorized' });
  assert.throws(() => service.get('nobody', NOTES, 'a'), { code: 'unauthorized' });
  registration.unregister();
  assert.throws(() => service.get('ab', NOTES, 'a'), { code: 'not_found' });
  assert.deepEqual(service.tables('ab'), []);
});

test('a full collection takes changes but no new record, and a refused request may come again', () => {
  const { db, put, remove } = started();
  db.exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
    INSERT INTO app__ab__notes (__id, __revision, __created_at, __updated_at, __present) SELECT i, 1, 0, 0, 0 FROM n;
    INSERT INTO app_records SELECT '${NOTES}', __id, 1, NULL, 0, 0 FROM app__ab__notes`);
  const key = randomUUID();
  assert.throws(() => put('new', 0, {}, key), { code: 'rate_limited' });
  assert.equal(put('1', 1).state, 'written');
  remove('2', 1);
  assert.equal(put('new', 0, {}, key).state, 'written');
});

test('an app loses its oldest receipts before it has too many, and then can save again', () => {
  const { db, service, put } = started();
  const fill = (appId: string, count: number) =>
    db.exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})
      INSERT INTO app_record_receipts SELECT '${appId}', 'put', '${NOTES}', hex(randomblob(16)), '', '' FROM n`);
  const count = (appId: string) =>
    db.prepare('SELECT count(*) FROM app_record_receipts WHERE app_id = ?').pluck().get(appId);
  const first = randomUUID();
  put('a', 0, {}, first);
  fill('ab', 89_999);
  fill('reader', 89_999);
  assert.equal(put('a', 0, {}, first).state, 'written', 'its receipt is there');
  const next = randomUUID();
  put('a', 1, {}, next);
  assert.deepEqual([count('ab'), count('reader')], [90_000, 89_999]);
  assert.deepEqual(put('a', 0, {}, first), { state: 'conflict', revision: 2 });
  assert.equal(put('a', 1, {}, next).state, 'written');

  fill('ab', 10_000);
  assert.throws(() => put('b', 0), { code: 'rate_limited' });
  service.register(app('ab', { title: TEXT }));
  assert.equal(put('b', 0).state, 'written');
});

test('a schema never changes, until all data was deleted', () => {
  const { db, service, put } = started();
  const changed = app('ab', { title: { type: 'string', maxLength: 21 } });
  assert.throws(() => service.validate(changed), refusedSchema);
  assert.throws(() => service.register(changed), refusedSchema);
  put('a', 0);
  clearAllTables(db);
  service.restore();
  assert.equal(put('a', 0).state, 'written', 'an app that runs on can store again');
  clearAllTables(db);
  service.validate(changed);
  service.register(changed);
  assert.equal(put('a', 0, { title: 'x'.repeat(21) }).state, 'written');
});

test('the order of the required fields is no part of a schema', () => {
  const { service } = started({ a: TEXT, b: TEXT }, ['b', 'a']);
  service.register(app('ab', { a: TEXT, b: TEXT }, ['a', 'b']));
  assert.throws(() => service.validate(app('ab', { a: TEXT, b: TEXT }, ['a'])), refusedSchema);
});

test('a purge takes all of one app and nothing of an app with a similar id', () => {
  const { db, service, put, registration } = started();
  const names = ['ab-c', 'a-b', 'abc'];
  for (const name of names) service.register(app(name, {}));
  put('a', 0);
  registration.unregister();
  service.purgeApp('ab');
  service.purgeApp('ab');
  const tables = db.prepare("SELECT name FROM sqlite_master WHERE name GLOB 'app__*__notes' ORDER BY rowid").pluck();
  assert.deepEqual(
    tables.all(),
    names.map((name) => `app__${name}__notes`),
  );
  service.register(app('ab', { other: TEXT }));
  assert.equal(put('a', 0, { other: 'x' }).state, 'written');
});

test('records of older versions move into their table all together or not at all', () => {
  const { db, service } = started();
  db.exec(`INSERT INTO app_collections SELECT 'database:old:notes', 'old', 'notes', schema_fingerprint FROM app_collections;
    INSERT INTO app_records VALUES ('database:old:notes', 'a', 3, '{"title":"x"}', 1, 2);
    INSERT INTO app_records VALUES ('database:old:notes', 'b', 4, '{"title":5}', 1, 2);
    INSERT INTO app_records VALUES ('database:old:notes', 'gone', 2, NULL, 1, 2)`);
  const bodies = db.prepare("SELECT body FROM app_records WHERE connection_id = 'database:old:notes'").pluck();
  const moved = () =>
    db.prepare('SELECT __id, __revision, __created_at, __updated_at, title FROM app__old__notes').raw().all();
  assert.throws(() => service.register(app('old', { title: TEXT })), refusedSchema);
  assert.throws(moved, /no such table/);
  assert.deepEqual(bodies.all(), ['{"title":"x"}', '{"title":5}', null]);
  db.exec(`UPDATE app_records SET body = '{}' WHERE id = 'b'`);
  service.register(app('old', { title: TEXT }));
  assert.deepEqual(moved(), [
    ['a', 3, 1, 2, 'x'],
    ['b', 4, 1, 2, null],
  ]);
  assert.deepEqual(bodies.all(), [null, null, null]);
});
