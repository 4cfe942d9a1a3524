/*
 * Checks which connectors an install asks about, which access edits follow from the user's
 * choices, and how the switches stand at first. The helpers build a small access state for one
 * app, `notes`, and the table runs each case through `accessEdits`. Edits are compared as short
 * texts, which keeps the cases readable.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessLevel, AccessState, ConnectorView } from '../../src/shared/access-state.ts';
import { accessEdits, describeAppDataUse, isInUse, requestedConnectors } from './install-access.ts';

/**
 * Each connector has a single action, such as `web.read`, with "allow" as its default. Whether
 * `levels` holds "ask" decides what turning it on leads to.
 */
const connector = (id: string, levels: AccessLevel[], group: ConnectorView['group'] = 'desktop'): ConnectorView => ({
  id,
  name: id,
  description: '',
  icon: '',
  group,
  canSetDefault: false,
  actions: [{ id: `${id}.read`, label: `Read ${id}`, kind: 'read', levels, defaultLevel: 'allow' }],
  connections: [],
});

/** The levels of `notes` on each connection; `owner` marks its own. */
function accessOf(levels: Record<string, AccessLevel | 'owner'>): AccessState {
  // One connection per connector, such as `web:one`. A connector left out of `levels` gets no row,
  // which stands for having no account yet.
  const rows = Object.entries(levels).map(([connectorId, level]) => ({
    connectorId,
    rows: [
      {
        connectionId: `${connectorId}:one`,
        owner: level === 'owner',
        level,
        actions: [{ actionId: `${connectorId}.read`, level: level === 'owner' ? ('allow' as const) : level }],
      },
    ],
  }));
  // `ai` offers no "ask", so it falls back to its default, "allow". `database` is in the group
  // whose data is asked for only when the package names it in `uses`.
  return {
    policyVersion: 1,
    connectors: [
      connector('web', ['off', 'ask', 'allow']),
      connector('ai', ['off', 'allow']),
      connector('database', ['off', 'ask', 'allow'], 'app-data'),
    ],
    apps: [{ id: 'notes', name: 'Notes', description: '', connectors: rows }],
  };
}

const NOTES = { id: 'notes', actions: ['web.read', 'ai.read', 'database.read'], uses: [] };

const cases: {
  name: string;
  levels: Record<string, AccessLevel | 'owner'>;
  choices?: Record<string, boolean>;
  wasInstalled?: boolean;
  /**
   * In order: "web ask" sets a level on a connection, "ai turned off" holds for a connector
   * without connections.
   */
  edits: string[];
}[] = [
  { name: 'a new app asks wherever it can', levels: { web: 'allow', ai: 'off' }, edits: ['web ask', 'ai allow'] },
  { name: 'what is as wanted stays', levels: { web: 'ask', ai: 'allow' }, edits: [] },
  { name: 'what is turned off is off', levels: { web: 'allow' }, choices: { web: false }, edits: ['web off'] },
  { name: 'what has no account yet can be turned off', levels: {}, choices: { ai: false }, edits: ['ai turned off'] },
  { name: 'its own data is no question', levels: { database: 'owner' }, choices: { database: false }, edits: [] },
  { name: 'an installed app keeps its levels', levels: { web: 'allow', ai: 'off' }, wasInstalled: true, edits: [] },
  {
    name: 'an installed app gets what the user changed',
    levels: { web: 'allow', ai: 'off' },
    choices: { ai: true },
    wasInstalled: true,
    edits: ['ai allow'],
  },
];

for (const { name, levels, choices = {}, wasInstalled = false, edits } of cases) {
  test(name, () => {
    const made = accessEdits(accessOf(levels), NOTES, choices, wasInstalled);
    // Only the edit for a whole connector carries `connectorId`; the other is named by the part of
    // its connection id before the colon.
    const texts = made.map((it) =>
      'connectorId' in it ? `${it.connectorId} turned off` : `${it.connectionId.split(':')[0]} ${it.level}`,
    );
    assert.deepEqual(texts, edits);
  });
}

test('the data of apps is asked for only where the package names that of another', () => {
  const asksFor = (uses: { connection: string; actions: string[] }[]) =>
    requestedConnectors(accessOf({}), { ...NOTES, uses }).map(({ id }) => id);
  assert.deepEqual(asksFor([]), ['web', 'ai']);
  // The connector has no `database.drop` and no connections, so the text below falls back to the
  // raw action id and connection id.
  const use = { connection: 'database:budget:months', actions: ['database.read', 'database.drop'] };
  assert.deepEqual(asksFor([use]), ['web', 'ai', 'database']);
  const line = 'database:budget:months: Read database, database.drop · Not installed';
  assert.equal(describeAppDataUse(accessOf({}), use), line);
});

test('a switch shows what an installed version may use, also where the new one asks for other actions', () => {
  // `web` has everything off, `ai` has something on, and `database` has no rows, which counts as
  // on. The requested actions play no part, so `web.save`, which no connector offers, changes
  // nothing.
  const access = accessOf({ web: 'off', ai: 'allow' });
  const update = { ...NOTES, actions: ['web.save', 'ai.read', 'database.read'] };
  assert.deepEqual(
    ['web', 'ai', 'database'].map((id) => isInUse(access, update, id)),
    [false, true, true],
  );
});
