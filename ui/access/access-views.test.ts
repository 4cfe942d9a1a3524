/*
 * Builds one small access state by hand and checks the texts and groups that the connection, level
 * and resource-group helpers derive from it. The builders at the top fill in defaults so that each
 * entry names only what matters to a case. The tests share that one state and only read it; the
 * case without connectors spreads it into a new object. Some expected values depend on the ids and
 * the order of entries in the state, so an entry that is added or moved there can change several
 * tests at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessLevel, AccessState, ConnectionView, ConnectorView } from '../../src/shared/access-state.ts';
import { appUses, connectionLine, connectionTitle, findResource } from './connections.ts';
import { appUsage, customSummary, usageText } from './levels.ts';
import { findResourceSet, resourceGroups, setKeyOfConnection, setSummary } from './resource-groups.ts';

/**
 * The fields in `more` are spread last and win over the defaults. Without them a connection
 * belongs to the user and has no account, plan or kind of sign-in.
 */
const connection = (id: string, name: string, more: Partial<ConnectionView> = {}): ConnectionView => ({
  ...{ id, name, owner: 'user', isDefault: false, builtIn: true, account: null, plan: null, authKind: null },
  ...more,
});

/**
 * The description made here comes back as the expected line of several cases: Clock gives "About
 * Clock.". Only the account group gets `add`; for the other groups the condition is false, and
 * spreading false adds no field.
 */
function connector(id: string, name: string, group: ConnectorView['group'], connections: ConnectionView[]) {
  const shared = { description: `About ${name}.`, icon: 'globe', canSetDefault: false, actions: [] };
  return { id, name, group, connections, ...shared, ...(group === 'account' && { add: 'sign-in' as const }) };
}

/**
 * The id of the app, not its name. The connections with this owner are the ones expected in the
 * set `app:notes`.
 */
const owned = { owner: 'notes' };
/**
 * Action ids come from the position: the levels ask, allow, allow become a0, a1 and a2. The level
 * of the row is not worked out from its actions, so a caller has to pass a fitting one, such as
 * `custom` for mixed levels.
 */
const row = (connectionId: string, level: AccessLevel | 'owner' | 'custom', ...levels: AccessLevel[]) => ({
  ...{ connectionId, level, owner: level === 'owner' },
  actions: levels.map((it, index) => ({ actionId: `a${index}`, level: it })),
});

/**
 * Gmail stands before AI here, while the grouped overview is expected to list AI first. The whole
 * data of Notes stands between its two tables, so the expected titles of the set also show that
 * its items keep this order.
 */
const state: AccessState = {
  policyVersion: 1,
  connectors: [
    connector('gmail', 'Gmail', 'account', [connection('gmail:1', 'sam', { account: 'sam@example.com' })]),
    connector('ai', 'AI', 'account', [
      connection('ai:openai:2', 'OpenAI', { authKind: 'api_key' }),
      connection('ai:xai:1', 'Grok', { authKind: 'oauth' }),
      connection('ai:xai:2', 'Grok', { account: 'sam@example.com', plan: 'Plus' }),
    ]),
    connector('scripts', 'Scripts', 'app-data', [connection('scripts:notes', 'Notes', owned)]),
    connector('database', 'Data', 'app-data', [
      connection('database:notes:days', 'Notes / days', owned),
      connection('database:notes', 'Notes', owned),
      connection('database:notes:tags', 'Notes / tags', owned),
    ]),
    connector('fs', 'Filesystem', 'data', [connection('fs:apps', '/apps'), connection('fs:skills', '/skills')]),
    connector('profile', 'Profile', 'data', [connection('profile:me', 'Me')]),
    connector('clock', 'Clock', 'desktop', [connection('clock:local', 'This desktop')]),
    connector('browser', 'Browser', 'desktop', [connection('browser:workspace', 'Workspace')]),
  ],
  apps: [
    {
      ...{ id: 'notes', name: 'Notes', description: '' },
      connectors: [
        { connectorId: 'database', rows: [row('database:notes', 'owner')] },
        { connectorId: 'clock', rows: [row('clock:local', 'off', 'off')] },
        { connectorId: 'browser', rows: [row('browser:workspace', 'custom', 'ask', 'allow', 'allow')] },
        { connectorId: 'gmail', rows: [row('gmail:1', 'ask', 'ask')] },
      ],
    },
  ],
};

/**
 * The 2 in "API key 2" agrees with the end of the id and not with a position, since the state has
 * just one OpenAI connection. Where the account is known, as for `ai:xai:2`, it takes the place of
 * the number.
 */
const names: [id: string, title: string, line: string][] = [
  ['gmail:1', 'Gmail · sam@example.com', 'About Gmail.'],
  ['ai:openai:2', 'OpenAI', 'API key 2'],
  ['ai:xai:1', 'Grok', 'Account 1 · Subscription'],
  ['ai:xai:2', 'Grok', 'sam@example.com · Plus'],
  ['clock:local', 'This desktop', 'About Clock.'],
  ['browser:workspace', 'Browser', 'About Browser.'],
  ['scripts:notes', 'Scripts · Notes', 'About Scripts.'],
  ['database:notes', 'Notes', 'All data of Notes'],
  ['database:notes:days', 'Notes / days', 'Table · owned by Notes'],
];
// Registers a separate test for each entry, so one wrong text does not hide the others.
for (const [id, title, line] of names) {
  test(`${id} is shown as “${title}”, “${line}”`, () => {
    const resource = findResource(state, id)!;
    assert.deepEqual([connectionTitle(resource), connectionLine(state, resource)], [title, line]);
  });
}

test('the overview folds related resources into sets', () => {
  // Turns each row into one string, a set by its key and line and a single resource by its
  // connection id, so that order, label and folding are compared together.
  const rows = resourceGroups(state).flatMap(({ label, rows }) =>
    rows.map((it) => `${label}: ${it.kind === 'set' ? `[${it.set.key}] ${it.set.line}` : it.item.connection.id}`),
  );
  // Four connections of Notes fold into one row: its scripts, its whole data and two tables. Clock
  // and Browser share a row although they are separate connectors, while the AI accounts stay
  // apart.
  assert.deepEqual(rows, [
    'Accounts: ai:openai:2',
    'Accounts: ai:xai:1',
    'Accounts: ai:xai:2',
    'Accounts: gmail:1',
    'Your data: [connector:fs] /apps, /skills',
    'Your data: profile:me',
    'This desktop: [desktop] Clock, Browser',
    'App data: [app:notes] Scripts, All data, 2 tables',
  ]);
  assert.equal(setKeyOfConnection(state, 'database:notes:tags'), 'app:notes');
  // The only connection of its connector stays a row of its own, so it has no set to point to.
  assert.equal(setKeyOfConnection(state, 'profile:me'), null);
  const titles = findResourceSet(state, 'app:notes')?.items.map(({ title }) => title);
  // Inside the set the name of the app is dropped: "Notes / days" becomes "days", and the entry
  // for the whole database becomes "All data".
  assert.deepEqual(titles, ['Scripts', 'days', 'All data', 'tags']);
});

test('accounts can be added where there is nothing yet', () => {
  // Groups without resources are left out, apart from the one for accounts.
  assert.deepEqual(
    resourceGroups({ ...state, connectors: [] }).map(({ group }) => group),
    ['account'],
  );
});

test('a set tells how many of its items are in trouble', () => {
  // Marks the given connection ids as broken. With no ids the finder answers null for both items,
  // and the summary falls back to the plain line of the set.
  const summary = (...broken: string[]) =>
    setSummary(findResourceSet(state, 'desktop', (it) => (broken.includes(it.connection.id) ? 'Broken' : null))!);
  assert.deepEqual(summary('clock:local'), { text: '1 needs attention', error: true });
  assert.deepEqual(summary('clock:local', 'browser:workspace'), { text: '2 need attention', error: true });
  assert.deepEqual(summary(), { text: 'Clock, Browser', error: false });
});

test('what an app uses is counted, and what is its own is not asked for', () => {
  const [notes] = state.apps;
  // Gmail asks, and Browser asks for one of its three actions, which makes 2. Clock is off, and
  // the database belongs to the app itself.
  assert.equal(usageText(appUsage(notes!)), 'Uses 3 resources · asks for 2');
  assert.equal(usageText({ uses: 1, asks: 0 }), 'Uses 1 resource');
  // Index 2 is Browser, with the levels ask, allow, allow. The summary names allow first, although
  // ask comes first in the row.
  assert.equal(customSummary(notes!.connectors[2]!.rows[0]!), '2 allow · 1 ask');
  // Clock is missing because it is off. Gmail comes before Browser as in the connectors of the
  // state, not as in the rows of the app, and the tables leave out the entry for the whole
  // database.
  assert.deepEqual(appUses(state, 'notes'), {
    uses: ['Gmail · sam@example.com', 'Browser'],
    tables: ['database:notes:days', 'database:notes:tags'],
  });
});
