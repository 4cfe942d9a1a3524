/*
 * Runs both parsers of the port contract against tables of messages, each row saying whether it
 * should pass. Many cases sit right at a limit, one step inside and one outside, so a changed
 * bound or pattern shows at once. One loop per table turns its rows into tests, in which a refused
 * message is a null from the parser.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseConnectorToMain, parseMainToConnector } from './port-contract.ts';

const ID = '00000000-0000-4000-8000-000000000001';
/**
 * 43 characters pass both as a key and as a session id.
 */
const KEY = 'A'.repeat(43);
/**
 * One phone fills the whole list: the schema counts entries and does not ask that they differ.
 */
const pins = (count: number) => ({ t: 'pins', pins: Array(count).fill({ phoneInstallationId: ID, publicKey: KEY }) });
const config = (relayUrl: string) => ({
  ...{
    t: 'config',
    generation: 1,
    environment: 'production',
    accountId: ID,
    desktopId: ID,
    identityKey: KEY,
    relayUrl,
  },
});

/**
 * A refused URL is named by its JSON form, which keeps the line break in one of them visible.
 */
const toConnector: [name: string, message: unknown, isValid: boolean][] = [
  ['64 phones', pins(64), true],
  ['65 phones', pins(65), false],
  ['a long ticket', { t: 'connect', ticket: 'x'.repeat(2_048) }, true],
  ['a longer one', { t: 'connect', ticket: 'x'.repeat(2_049) }, false],
  ['no ticket', { t: 'renew', ticket: '' }, false],
  ['an invitation that has expired', { t: 'invitation', invitationId: ID, expiresAt: 0 }, true],
  ['half a millisecond', { t: 'invitation', invitationId: ID, expiresAt: 0.5 }, false],
  ['more than is asked for', { t: 'disconnect', code: 1 }, false],
  ['nothing to send', { t: 'send', routeId: ID, sessionId: KEY }, false],
  ...[
    'wss://relay.example-1.test',
    'wss://relay.test:443',
    'ws://127.0.0.1:80', // on this computer
  ].map((url): [string, unknown, boolean] => [url, config(url), true]),
  ...[
    'wss://Relay.test',
    'wss://relay.test/',
    'wss://relay.test/path',
    'wss://user@relay.test',
    'wss://relay.test\n',
    'ws://127.0.0.1',
    'ws://localhost:80',
    'ws://relay.test:80',
  ].map((url): [string, unknown, boolean] => [JSON.stringify(url), config(url), false]),
];
for (const [name, message, isValid] of toConnector) {
  test(`from main: ${name}`, () => assert.equal(parseMainToConnector(message) !== null, isValid));
}

const toMain: [name: string, message: unknown, isValid: boolean][] = [
  ['the longest message', { plaintext: 'A'.repeat(87_359) }, true],
  ['a longer one', { plaintext: 'A'.repeat(87_360) }, false],
  ['an empty one', { plaintext: '' }, false],
  ['padding', { plaintext: 'AA==' }, false],
];
// Valid ids are filled in around the row, so that the plaintext alone decides.
for (const [name, message, isValid] of toMain) {
  const full = { t: 'session.message', routeId: ID, sessionId: KEY, ...(message as object) };
  test(`to main: ${name}`, () => assert.equal(parseConnectorToMain(full) !== null, isValid));
}
