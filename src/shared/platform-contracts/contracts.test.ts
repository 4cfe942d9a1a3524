/*
 * Checks the limits of the platform's entries with values just inside and just outside them. A row
 * names an entry and lists values that its schema must accept and others that it must refuse. The
 * loop at the end turns a row into one test, which looks the schema up in the joined table, so the
 * entry must also be present there.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchesSchema } from '../sdk/index.ts';
import { platformContracts } from './index.ts';

/**
 * Contains letters, so that its upper-case form differs and can be shown to be refused.
 */
const UUID = '0f8fad5b-d9cb-469f-a165-70867728950e';
/**
 * 64 hexadecimal characters, the length of a SHA-256. Without its first one it has 63 and must
 * fail, as must the upper-case form.
 */
const SHA = 'ab'.repeat(32);
/**
 * Negative and fractional places and a width of zero are all valid. A width of -1 or an extra
 * field z is not.
 */
const bounds = { x: -4, y: 0.5, width: 0, height: 10 };
/**
 * Valid without visibleTabId. The row below also shows that leaving out visibleResourceId is
 * refused, although null is accepted for it.
 */
const update = { hostToken: 't', seq: 0, bounds, visibleResourceId: null };
const page = { kind: 'browser', url: 'https://a.test/' };
const provider = { id: 'google', name: 'Google', connectorIds: ['gmail'], canSignIn: true };
/**
 * A complete valid state. The bad rows change one field of it at a time, so a refusal can be
 * traced to that field.
 */
const accounts = { accounts: [], providers: [provider], storageAvailable: true, signIn: null, error: null };

const cases: {
  /**
   * The type ties the name to the table, so a misspelled or renamed entry fails the type check.
   */
  name: keyof typeof platformContracts;
  /**
   * Left out, the row tests the arguments.
   */
  part?: 'result';
  /**
   * Often the largest value allowed, such as an id of 64 characters, whose partner of 65 is among
   * the bad ones.
   */
  good: unknown[];
  bad: unknown[];
}[] = [
  {
    name: 'nativeSources.connect',
    good: [{ id: 'apple-calendar' }, { id: 'a'.repeat(64) }],
    bad: [{ id: 'Apple' }, { id: '' }, { id: 'a'.repeat(65) }],
  },
  { name: 'accounts.disconnect', good: [{ id: UUID }], bad: [{ id: UUID.toUpperCase() }, {}] },
  {
    name: 'accounts.state',
    part: 'result',
    good: [accounts],
    bad: [
      { ...accounts, providers: [{ ...provider, connectorIds: [] }] },
      { ...accounts, providers: [{ ...provider, name: 'Two\nlines' }] },
      { ...accounts, error: 'x'.repeat(161) },
    ],
  },
  {
    name: 'app.install',
    good: [{ token: 't' }, { token: 't', operationId: UUID }],
    bad: [{ token: '' }, { token: 't', operationId: 'first' }, { token: 't', operationId: null }],
  },
  {
    name: 'app.layout',
    good: [{ viewId: 'v', bounds, visible: true }],
    bad: [
      { viewId: 'v', bounds: { ...bounds, width: -1 }, visible: true },
      { viewId: 'v', bounds: { ...bounds, z: 1 }, visible: true },
    ],
  },
  { name: 'app.source.review', good: [{ path: '/a' }], bad: [{ path: '/' }, { path: 'x'.repeat(4_097) }] },
  { name: 'vfs.mount', good: [{ path: '/a' }], bad: [{ path: '/' }, { path: `/${'a'.repeat(65)}` }] },
  {
    name: 'marketplace.download',
    good: [{ appId: 'a', revision: SHA, zipSha256: SHA }],
    bad: [{ appId: 'a', revision: SHA, zipSha256: SHA.toUpperCase() }],
  },
  { name: 'imageCheck.check', good: [{ path: 'p' }], bad: [{ path: '' }, { path: 'p'.repeat(1_025) }] },
  {
    name: 'models.loginAnswer',
    good: [{ sessionId: 's', promptId: 'p', value: '' }],
    bad: [{ sessionId: 's', promptId: 'p', value: 'x'.repeat(4_097) }],
  },
  { name: 'models.saveApiKey', good: [{ provider: 'openai', key: 'k' }], bad: [{ provider: 'openai', key: '' }] },
  {
    name: 'ui.answer',
    good: [
      { id: 'c', ok: true, result: [null] },
      { id: 'c', ok: false },
    ],
    bad: [
      { id: 'c'.repeat(65), ok: true },
      { id: 'c', ok: false, error: 'x'.repeat(2_001) },
    ],
  },
  {
    name: 'workspace.attach',
    good: [
      { key: 'a/b', resource: { kind: 'job', id: 'j' } },
      { key: 'a/b', requestId: null, resource: { ...page, contextResourceId: null } },
    ],
    bad: [
      { key: 'a/', resource: page },
      { key: 'a/b', resource: { ...page, resourceId: null } },
      { key: 'a/b', resource: { ...page, id: 'j' } },
    ],
  },
  {
    name: 'browser.hostUpdate',
    good: [update, { ...update, visibleTabId: null }],
    bad: [
      { ...update, seq: -1 },
      { hostToken: 't', seq: 1, bounds },
    ],
  },
  { name: 'remote.removePhone', good: [{ id: SHA }], bad: [{ id: SHA.slice(1) }, { id: SHA.toUpperCase() }] },
  {
    name: 'zivraAccount.startEmailSignIn',
    good: [{ email: 'x'.repeat(254) }],
    bad: [{ email: '' }, { email: 'x'.repeat(255) }],
  },
  { name: 'zivraAccount.verifyCode', good: [{ code: '012345' }], bad: [{ code: '12345' }, { code: '12345a' }] },
];

for (const { name, part = 'args', good, bad } of cases) {
  test(`the bounds of ${name}`, () => {
    const schema = platformContracts[name][part];
    // The message shows the value, as one test covers many of them.
    for (const value of good) assert.ok(matchesSchema(schema, value), `refused ${JSON.stringify(value)}`);
    for (const value of bad) assert.ok(!matchesSchema(schema, value), `accepted ${JSON.stringify(value)}`);
  });
}
