/*
 * Runs the installed database module against an in-memory SQLite database, from the dispatcher or
 * the agent tools down to the SQL. The module is installed while its database still fails to open,
 * and a test has to call `open` before records can be read or written. One test takes an app's
 * record through put, get, list and delete under two schemas, a small group checks which table
 * specs are refused, and the last runs the agent tools on the `people` rows.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import { clearAllTables } from '../../../platform/db/index.ts';
import { DesktopDispatcher } from '../../../platform/ingress/ipc/index.ts';
import type { ToolContext } from '../../../platform/tool-base/index.ts';
import { DATABASE_CONNECTOR } from '../connector.ts';
import { COLLECTION_TABLES_SCHEMA, COLLECTIONS_SCHEMA } from '../schema.ts';
import type { CollectionDefinition } from './collection-table.ts';
import { install } from './install.ts';
import { type TableSpec, validateTables } from './table-specs.ts';
import { DATABASE_TOOLS } from './table-tools.ts';

/**
 * The registration in `installed` and the arguments of the calls share this id, so the calls reach
 * the notebook's own collection.
 */
const NOTES = 'database:notebook:notes';
type FieldSchema = CollectionDefinition['schema']['properties'][string];
const PEOPLE: TableSpec = {
  table: 'people',
  fields: [
    { key: 'name', type: 'text' },
    { key: 'secret', type: 'text', private: true },
  ],
};

/**
 * The rows are chosen for a search for "ann": rows 1 and 3 hold it in the name, row 2 only in the
 * private field, so a result with row 2 would show that private values are searched.
 */
function openDb() {
  const db = new Database(':memory:');
  db.pragma('foreign_keys = ON');
  return db.exec(`${COLLECTIONS_SCHEMA} ${COLLECTION_TABLES_SCHEMA}
    CREATE TABLE people (id TEXT PRIMARY KEY, name TEXT, secret TEXT);
    INSERT INTO people VALUES ('1', 'Ann', 'x'), ('2', 'Bob', 'Ann'), ('3', 'Joann', 'y')`);
}

/** The module as the program installs it. Its file cannot be opened before `open` is called. */
function installed() {
  const { access } = createTestAccess({
    apps: [{ id: 'notebook', name: 'Notebook', description: '', connectors: ['database'] }],
    connectors: [DATABASE_CONNECTOR],
    connections: [],
  });
  const notes = { id: NOTES, connectorId: 'database', name: 'Notes', owner: 'notebook', ref: 'notes' };
  access.registerOwnedConnections('notebook', [{ ...notes, isDefault: false }]);
  const errors: unknown[][] = [];
  // Read anew at each call of `db`, so a module installed before `open` sees the database
  // afterwards.
  let db: ReturnType<typeof openDb> | undefined;
  const ctx = createTestContext('database', {
    db: () => db ?? assert.fail('locked'),
    log: { error: (...parts) => errors.push(parts) },
  });
  // Has to come before `open`, because the check that `install` makes is meant to fail here and
  // leave its entry in `errors`.
  const module = install(ctx, { tables: [PEOPLE], access });
  // `confirm` agrees whenever it is asked, and `warn` throws if it is ever called, so an
  // unexpected warning fails the test.
  const dispatcher = new DesktopDispatcher({ ...ctx.entries, access, confirm: async () => true, warn: assert.fail });
  const open = () => {
    db = openDb();
    return db;
  };
  return { ...module, access, dispatcher, errors, open };
}

test('an app keeps its records through the entries, and under another schema after all data was deleted', async () => {
  const { collections, access, dispatcher, errors, open } = installed();
  // The failed check ends in the log instead of stopping `install`; the prefix before "locked"
  // comes from `verifiedDb`.
  assert.deepEqual(errors, [['Database tables not checked:', 'Saved data is not available: locked']]);
  const db = open();
  // Only the type of `done` differs between rounds, so the second round registers the same
  // collection name with another schema.
  const register = (done: FieldSchema) =>
    collections.register({
      formatVersion: 1,
      id: 'notebook',
      name: 'Notebook',
      actions: [],
      profiles: [],
      collections: [
        {
          name: 'notes',
          schema: { type: 'object', properties: { done }, required: ['done'], additionalProperties: false },
        },
      ],
    });
  const call = (name: string, args: Record<string, unknown>, caller: { appId?: string } = { appId: 'notebook' }) =>
    dispatcher.call({ bridge: 'cap', ...caller, name, args: { connection: NOTES, ...args } });
  // `expectedRevision` is the revision the record has before the change, 0 if there is none yet.
  // The random key makes each change a request of its own.
  const change = (expectedRevision: number) => ({ id: 'a', expectedRevision, requestKey: randomUUID() });

  // The second value, a string, does not fit the first round's boolean schema, so it can be stored
  // only if the old definition no longer applies.
  const rounds: { field: FieldSchema; done: unknown }[] = [
    { field: { type: 'boolean' }, done: false },
    { field: { type: 'string', maxLength: 9 }, done: 'half' },
  ];
  for (const { field, done } of rounds) {
    const registration = register(field);
    const written = await call('database.put', { ...change(0), body: { done } });
    assert.ok(written.ok, field.type);
    const { record } = written.result as { record: unknown };
    assert.deepEqual(await call('database.get', { id: 'a' }), { ok: true, result: { record } });
    assert.deepEqual(await call('database.list', {}), { ok: true, result: { records: [record], nextCursor: null } });
    // The put expects revision 0 and creates revision 1; the delete expects 1 and counts as a
    // further change, which gives 2.
    const deleted = { state: 'deleted', revision: 2 };
    assert.deepEqual(await call('database.delete', change(1)), { ok: true, result: deleted });
    // The data goes while the collection is still registered. The old registration ends only after
    // that, and must not disturb the next round.
    clearAllTables(db);
    access.reset();
    registration.unregister(); // late, as when the app could not be stopped before
  }
  // An empty caller carries no `appId`, so the answer is a refusal and not a report about the
  // record.
  assert.deepEqual(await call('database.get', { id: 'a' }, {}), { ok: false, code: 'unauthorized' });
});

const wrongTables: { spec: TableSpec; text: string }[] = [
  { spec: { table: 'a"b', fields: [] }, text: `'a"b' is not a plain name` },
  { spec: { table: 'cats', fields: [] }, text: "apps.db has no table 'cats'" },
  { spec: { table: 'people', fields: [{ key: 'age', type: 'number' }] }, text: "Table 'people' has no column 'age'" },
];

for (const { spec, text } of wrongTables) {
  test(`a table is refused: ${text}`, () => assert.throws(() => validateTables(openDb(), [spec]), { message: text }));
}

test('an agent finds and reads records, but no private field', async () => {
  const { runRequest, open } = installed();
  open();
  // The replacement of "Joann" shows that results pass through the run's privacy. The row is still
  // found, because the search compares the stored values in SQL before that.
  const privacy = { redactText: (text: string) => text.replace('Joann', '…'), scrubDetails: assert.fail };
  const { signal } = new AbortController();
  const { context } = runRequest({ ...privacy, maskImage: assert.fail }, signal);
  // The `ref` is what selects the table's spec in `acquire`.
  const toolContext: ToolContext = { ...context, connection: { id: 'database:people', name: 'People', ref: 'people' } };
  const [find, read] = DATABASE_TOOLS;
  const result = async (tool: typeof find | typeof read, params: never) => {
    const { content } = await tool.execute('call', params, null, toolContext, null, { abortSignal: signal });
    return content.map((part) => part.type === 'text' && JSON.parse(part.text));
  };
  const shown = (id: string, name: string) => ({ id, name, secret: '[private]' });
  const found = [{ connection: 'People', records: [shown('1', 'Ann'), shown('3', '…')] }];
  // The query is trimmed to "ann" and compared without regard to case, so it matches "Ann" and
  // "Joann".
  assert.deepEqual(await result(find, { query: ' ann ' } as never), found);
  assert.deepEqual(await result(read, { id: '2' } as never), [{ connection: 'People', records: [shown('2', 'Bob')] }]);
});
