/*
 * Guards the agreement with phones already in use. The tests compare the bundle with a written
 * list, check that registration accepts a remote entry only as it is pinned, and require that
 * changes open to an app on a phone can be repeated. The last test mainly concerns types: it shows
 * that handler signatures can be derived from the entries.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lookupContract } from '../../../../../shared/sdk/index.ts';
import { matchesSchema } from '../../../../../shared/sdk/matches-schema.ts';
import { EmptyArgs, type Entry } from '../../../../registry/index.ts';
import { MESSAGE_SCHEMAS, PROTOCOL_VERSION } from '../protocol/messages.ts';
import { MOBILE_APP_ENTRIES } from './apps.ts';
import { assertBundleOnly, BUNDLE_ENTRIES, type PhoneEntryTypes } from './bundle.ts';

/** What phones in use know: an entry may be added with a new minor, and none may change. */
const PINNED = `
status.read read 0
status.watch subscribe 0
app.list read 0
app.watch subscribe 0
app.open mutate 0
app.close mutate 0
app.package read 0
app.asset read 0
app.read read 0
app.mutate mutate 0
app.subscribe subscribe 0
app.value read 0
activity.list read 0
activity.watch subscribe 0
activity.get read 0
activity.cancel mutate 0
interactions.pending subscribe 0
interactions.resolve mutate 0
access.state subscribe 0
access.setLevel mutate 0
conversations.watch subscribe 1
conversations.get subscribe 1
chat.send mutate 1
chat.cancel mutate 1
chat.models read 1
scheduleAdmin.watch subscribe 1
scheduleAdmin.setEnabled mutate 1
chat.image read 2
chat.upload mutate 7
chat.files subscribe 4
chat.file read 4
chat.fileReceived mutate 4
browser.watch subscribe 8
browser.watch.connect mutate 8
browser.control mutate 8
browser.input mutate 8
browser.watch.tab mutate 10
`;

test('a phone reads of exactly the pinned entries', () => {
  // Rebuilds the pinned text line by line, so a changed order fails as well as a changed name,
  // kind or minor.
  const lines = BUNDLE_ENTRIES.map(({ name, kind, since }) => `${name} ${kind} ${since}\n`);
  assert.equal(`\n${lines.join('')}`, PINNED);
  const ready = {
    ...{ v: 1, type: 'session.ready', protocol: PROTOCOL_VERSION, desktopTime: '2027-01-01T00:00:00.000Z' },
    ...{ contractVersion: 1, entries: BUNDLE_ENTRIES },
  };
  // The bundle also has to fit the message that announces it to a phone.
  assert.ok(matchesSchema(MESSAGE_SCHEMAS['session.ready'], ready));
  // An entry from a later minor than the current protocol would be announced before the protocol
  // has it.
  assert.ok(BUNDLE_ENTRIES.every(({ since }) => since <= PROTOCOL_VERSION.minor));
});

test('an entry is for phones only as it is pinned', () => {
  // Starts from a pinned entry, a `mutate` of minor 10. `change` is spread last and so replaces
  // single fields.
  const entry = (change: object) =>
    ({
      ...{ name: 'browser.watch.tab', owner: 'test', kind: 'mutate', args: EmptyArgs, result: EmptyArgs },
      ...{ run: () => ({}), remote: { since: 10, limits: {} }, ...change },
    }) as Entry;
  // Not pinned, but also not remote, so the check lets it pass.
  const other = entry({ name: 'browser.other', remote: undefined });
  assertBundleOnly([entry({}), other]);
  // Each change breaks one part of the match: minor 9 in place of 10, `read` in place of `mutate`,
  // and a name that is not in the bundle.
  const changes = [{ remote: { since: 9, limits: {} } }, { kind: 'read' }, { name: 'browser.other' }];
  for (const change of changes) {
    const changed = entry(change);
    const message = `entry ${changed.name}: remote entry not in the pinned bundle`;
    // The entry that passes stands first, which shows that the check goes on to the next one.
    assert.throws(() => assertBundleOnly([other, changed]), { message });
  }
});

test('an app on a phone can repeat every change that it may make', () => {
  // These carry no guard in their arguments and are accepted by name. An entry belongs here only
  // if doing it twice ends the same as doing it once.
  const isHarmless = new Set(['scripts.cancel', 'harness.cancel', 'profile.ensure']);
  const names = Object.entries(MOBILE_APP_ENTRIES).flatMap(([bridge, list]) => list.map((name) => ({ bridge, name })));
  // The counts make any addition to the lists fail here until someone has looked at it.
  assert.deepEqual([MOBILE_APP_ENTRIES.cap.length, MOBILE_APP_ENTRIES.platform.length], [29, 10]);
  for (const { bridge, name } of names) {
    const contract = lookupContract(bridge, name);
    assert.ok(contract, name);
    const guards = ['requestKey', 'expectedVersion', 'expectedRevision'];
    // Looks for the guard among the declared arguments; whether the handler honours it is not
    // tested here.
    const isGuarded = guards.some((guard) => guard in contract.args.properties);
    assert.ok(contract.kind !== 'mutate' || isGuarded || isHarmless.has(name), name);
  }
});

/**
 * Turns an entry into the signature of its handler. A subscription gets `emit` for later values
 * and returns its first one.
 */
type Serve<Entry> = Entry extends { kind: 'read' | 'mutate'; args: infer Args; result: infer Result }
  ? (args: Args) => Result
  : Entry extends { kind: 'subscribe'; args: infer Args; result: infer Value }
    ? (args: Args, emit: (value: Value) => void) => Value
    : never;

test('handlers know what they get and what they owe', () => {
  // Just `chat.cancel` is called below. For `conversations.watch` the type check is the test: the
  // expected error has to occur, or the compiler complains of an unused directive.
  const handlers: { [Name in 'chat.cancel' | 'conversations.watch']: Serve<PhoneEntryTypes[Name]> } = {
    'chat.cancel': ({ conversationId }) => ({
      state: conversationId.length > 0 ? 'cancel_requested' : 'no_active_run',
    }),
    'conversations.watch': ({ limit = 100 }, emit) => {
      // @ts-expect-error: no list
      emit({ conversations: limit });
      return { conversations: [] };
    },
  };
  assert.deepEqual(handlers['chat.cancel']({ conversationId: 'a' }), { state: 'cancel_requested' });
});
