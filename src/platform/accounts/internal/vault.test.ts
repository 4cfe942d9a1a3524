/*
 * Checks the account vault against a settings store that is a plain Map, so that a test can read
 * or damage the stored envelope directly. Each test gets a new store, sealer and vault. The tests
 * cover the round trip, lost protection, envelopes that must be refused, and writes that must
 * leave the old value in place. The last ones check the scope and credential rules of the account
 * module with the credentials of a shared sample account.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import { type AccountRecord, requireScopes, validateCredentials } from './account.ts';
import { createMemorySealer } from './testing/memory-vault.ts';
import { AccountVault } from './vault.ts';

const KEY = 'accounts.vault';
const PROTECTION = { code: 'unavailable', userMessage: 'Account protection is unavailable' };
const UNREADABLE = { code: 'unavailable', userMessage: 'Account storage is unreadable' };

/**
 * Id and subject are random, so two accounts clash only where a test passes the same value on
 * purpose.
 */
const account = (rest: Partial<AccountRecord> = {}): AccountRecord => ({
  id: randomUUID(),
  revision: randomUUID(),
  providerId: 'example',
  subject: randomUUID(),
  label: 'Ann',
  connectorIds: ['mail'],
  createdAt: 1,
  updatedAt: 1,
  needsReconnect: false,
  credentials: { accessToken: 'secret-access', expiresAt: null, scopes: ['mail.read'] },
  ...rest,
});

let stored: Map<string, string>;
let sealer: ReturnType<typeof createMemorySealer>;
let vault: AccountVault;
beforeEach(() => {
  stored = new Map();
  const settings = {
    get: (key: string) => stored.get(key) ?? null,
    set: (key: string, value: string) => void stored.set(key, value),
    delete: (key: string) => void stored.delete(key),
  };
  sealer = createMemorySealer();
  vault = new AccountVault(settings, sealer);
});
/**
 * Wraps any text as the vault would, also text that the vault itself would refuse to write.
 */
const seal = (text: string) => `v1:${sealer.seal(text).toString('base64')}`;

test('accounts are stored sealed and in order', () => {
  const accounts = [account(), account({ label: '愛' })];
  vault.write(accounts);
  assert.deepEqual(vault.list(), accounts);
  assert.match(stored.get(KEY)!, /^v1:/);
  // slice(3) cuts off 'v1:'. The search runs on the decoded bytes, since base64 would hide a
  // readable token.
  assert.equal(Buffer.from(stored.get(KEY)!.slice(3), 'base64').includes('secret'), false);
});

test('without protection nothing can be read or written, but all can be deleted', () => {
  vault.write([account()]);
  const envelope = stored.get(KEY);
  // A sealer that throws has to count as one that is not available.
  sealer.available = () => {
    throw new Error('the keyring does not answer');
  };
  assert.equal(vault.available(), false);
  assert.throws(() => vault.list(), PROTECTION);
  assert.throws(() => vault.write([]), PROTECTION);
  assert.equal(stored.get(KEY), envelope);
  vault.clear();
  // With nothing stored the vault answers before it asks for protection, so this works although
  // the sealer still throws.
  assert.deepEqual(vault.list(), []);
});

const catalog = (accounts: unknown[], version = 1) => JSON.stringify({ version, accounts });
const twin = account();
/**
 * Envelopes are functions because the sealer exists only once beforeEach has run. Most cases break
 * a single rule: the spaces after the JSON still parse, so only the size is wrong. The empty
 * catalog is 27 bytes and 55 when sealed, which leaves one byte over in base64 and so gives
 * padding to strip.
 */
const unreadable: { name: string; envelope: () => string }[] = [
  { name: 'another format', envelope: () => seal(catalog([])).replace('v1', 'v2') },
  { name: 'nothing sealed', envelope: () => 'v1:' },
  { name: 'a line break', envelope: () => `${seal(catalog([]))}\n` },
  { name: 'no padding', envelope: () => seal(catalog([])).replace(/=*$/, '') },
  { name: 'another seal', envelope: () => `v1:${createMemorySealer().seal(catalog([])).toString('base64')}` },
  { name: 'no JSON', envelope: () => seal('{') },
  { name: 'more than 1 MiB', envelope: () => seal(catalog([]) + ' '.repeat(1_048_576)) },
  { name: 'another version', envelope: () => seal(catalog([], 2)) },
  { name: 'an unknown field', envelope: () => seal(catalog([{ ...twin, extra: 1 }])) },
  { name: 'a blank label', envelope: () => seal(catalog([account({ label: ' ' })])) },
  { name: 'one id twice', envelope: () => seal(catalog([twin, account({ id: twin.id })])) },
  { name: 'one person twice', envelope: () => seal(catalog([twin, account({ subject: twin.subject })])) },
  { name: '101 accounts', envelope: () => seal(catalog(Array.from({ length: 101 }, () => account()))) },
];

for (const { name, envelope } of unreadable) {
  test(`a stored catalog with ${name} is refused and left alone`, () => {
    // Built once and kept, because sealing again would use another nonce and give another text to
    // compare with.
    const damaged = envelope();
    stored.set(KEY, damaged);
    assert.throws(() => vault.list(), UNREADABLE);
    assert.equal(stored.get(KEY), damaged);
  });
}

test('a refused write leaves what was stored', () => {
  vault.write([twin]);
  const long = { accessToken: 'x'.repeat(16_384), expiresAt: null, scopes: [] };
  // 70 tokens of 16,384 characters make 1,146,880 bytes, more than the 1,048,576 allowed, while 70
  // accounts stay below the limit of 100. So it is the size that is refused.
  const accounts = Array.from({ length: 70 }, () => account({ credentials: long }));
  assert.throws(() => vault.write(accounts), { userMessage: 'Account storage is full' });
  assert.throws(() => vault.write([twin, twin]), UNREADABLE);
  // An empty seal counts as missing protection. open is unchanged, so the first catalog can still
  // be read below.
  sealer.seal = () => Buffer.alloc(0);
  assert.throws(() => vault.write([]), PROTECTION);
  assert.deepEqual(vault.list(), [twin]);
});

const { credentials } = twin;
const DENIED = { code: 'denied', userMessage: 'Reconnect this account with consent for this operation' };
const INVALID = { code: 'invalid_args', userMessage: 'Invalid account scope requirements' };
/**
 * An entry without a refusal must return the scopes as they were given. Malformed or repeated
 * requirements are errors of the caller and differ from scopes that the account lacks.
 */
const requirements: { name: string; scopes: string[]; refusal?: object }[] = [
  { name: 'none', scopes: [] },
  { name: 'a granted one', scopes: ['mail.read'] },
  { name: 'one in other letters', scopes: ['Mail.read'], refusal: DENIED },
  { name: 'one that was not granted', scopes: ['mail.read', 'mail.send'], refusal: DENIED },
  { name: 'one twice', scopes: ['mail.read', 'mail.read'], refusal: INVALID },
  { name: 'one with a space', scopes: ['mail read'], refusal: INVALID },
  { name: 'one with a quote', scopes: ['"mail"'], refusal: INVALID },
  { name: 'one with a backslash', scopes: ['mail\\read'], refusal: INVALID },
];

for (const { name, scopes, refusal } of requirements) {
  test(`required scopes: ${name}`, () => {
    if (refusal) assert.throws(() => requireScopes(credentials, scopes), refusal);
    else assert.deepEqual(requireScopes(credentials, scopes), scopes);
  });
}

test('credentials hold nothing but what is known of them', () => {
  // The unchanged credentials pass, so each refusal below is due to the one field that is replaced
  // or added.
  validateCredentials(credentials);
  for (const rest of [{ accessToken: '' }, { accessToken: 'a\nb' }, { expiresAt: -1 }, { idToken: 'x' }]) {
    assert.throws(() => validateCredentials({ ...credentials, ...rest }), {
      userMessage: 'Invalid account credentials',
    });
  }
});
