import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import type { Credential } from '@earendil-works/pi-ai';
import { MemorySecrets } from '../../../shell/memory/services.ts';
import { createEncryptedCredentialStore, type EncryptedCredentialStore } from './credential-store.ts';

const CODEX = 'ai:openai-codex:1';
const CLAUDE = 'ai:anthropic:2';
const key = (text: string): Credential => ({ type: 'api_key', key: text });
const signIn = { type: 'oauth', access: 'a', refresh: '', expires: 1, accountId: 'more' } as const;

let userData: string;
let secrets: MemorySecrets;
let store: EncryptedCredentialStore;
const folder = () => join(userData, 'pi-credentials');
const codexFile = () => join(folder(), 'ai_openai-codex_1.bin');

beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'zivra-'));
  secrets = new MemorySecrets();
  store = createEncryptedCredentialStore(userData, secrets);
});
afterEach(() => rmSync(userData, { recursive: true }));

test('a credential is kept whole in one sealed file that only the user can read', async () => {
  assert.equal(await store.read(CODEX), undefined);
  assert.deepEqual(await store.list([CODEX]), []);
  assert.deepEqual(await store.modify(CODEX, async () => signIn), signIn);
  assert.deepEqual(await store.read(CODEX), signIn);
  assert.deepEqual(readdirSync(folder()), ['ai_openai-codex_1.bin']);
  assert.equal(readFileSync(codexFile(), 'latin1').includes('accountId'), false);
  if (process.platform !== 'win32') {
    assert.equal(statSync(folder()).mode & 0o777, 0o700);
    assert.equal(statSync(codexFile()).mode & 0o777, 0o600);
  }

  await store.modify(CLAUDE, async () => key('k'));
  assert.deepEqual(await store.modify(CLAUDE, async () => undefined), key('k'));
  assert.deepEqual(await store.list([CLAUDE, 'ai:xai:1', CODEX]), [
    { connectionId: CLAUDE, type: 'api_key' },
    { connectionId: CODEX, type: 'oauth' },
  ]);
  await store.delete(CODEX);
  await store.delete(CODEX);
  assert.equal(await store.read(CODEX), undefined);
  await assert.rejects(store.list([CLAUDE, 'ai:openai-codex']), {
    message: "'ai:openai-codex' is not an AI connection",
  });
});

for (const damage of ['no sealed text', 'sealed text that is no credential', 'no secret store']) {
  test(`${damage} cannot be read, and a new credential takes its place`, async () => {
    await store.modify(CODEX, async () => signIn);
    if (damage === 'no secret store') secrets.state = 'unavailable';
    else writeFileSync(codexFile(), damage === 'no sealed text' ? 'x' : secrets.encrypt('{"type":"oauth"}'));

    const message = 'Stored Codex credentials could not be read. Reconnect Codex in Access.';
    await assert.rejects(store.read(CODEX), { message });
    assert.deepEqual(await store.list([CODEX]), []);

    secrets.state = 'available';
    await store.modify(CODEX, async () => key('new'));
    assert.deepEqual(await store.read(CODEX), key('new'));
  });
}

test('what is malformed or cannot be sealed is not written', async () => {
  const malformed = [key(''), { ...signIn, access: '' }, { ...signIn, expires: Number.NaN }];
  for (const credential of malformed) {
    await assert.rejects(
      store.modify(CODEX, async () => credential),
      { message: 'Refusing to store malformed credentials' },
    );
  }
  for (const state of ['unavailable', 'broken'] as const) {
    secrets.state = state;
    await assert.rejects(
      store.modify(CODEX, async () => signIn),
      { message: 'Secure storage is unavailable; credentials were not stored' },
    );
  }
  assert.deepEqual(readdirSync(userData), []);
});

test('on a full disk the stored credential stays', { skip: process.platform !== 'linux' }, async () => {
  await store.modify(CODEX, async () => key('old'));
  symlinkSync('/dev/full', `${codexFile()}.tmp`);
  await assert.rejects(
    store.modify(CODEX, async () => key('new')),
    { code: 'ENOSPC' },
  );
  assert.deepEqual(await store.read(CODEX), key('old'));
  assert.deepEqual(readdirSync(folder()), ['ai_openai-codex_1.bin']);
});

test('a refreshed sign-in outlives a full disk', { skip: process.platform !== 'linux' }, async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const refresh = (access: string) => store.modify(CODEX, async () => ({ ...signIn, access }));
  const inFile = () => createEncryptedCredentialStore(userData, secrets).read(CODEX);
  await refresh('old');
  for (const access of ['new', 'newer']) {
    symlinkSync('/dev/full', `${codexFile()}.tmp`);
    assert.deepEqual(await refresh(access), { ...signIn, access });
    assert.deepEqual(await store.read(CODEX), { ...signIn, access });
  }
  assert.deepEqual(await inFile(), { ...signIn, access: 'old' });

  for (const isFull of [true, false]) {
    if (isFull) symlinkSync('/dev/full', `${codexFile()}.tmp`);
    t.mock.timers.tick(1_000);
    assert.deepEqual(await store.modify(CODEX, async () => undefined), { ...signIn, access: 'newer' });
    assert.deepEqual(await inFile(), { ...signIn, access: isFull ? 'old' : 'newer' });
  }

  symlinkSync('/dev/full', `${codexFile()}.tmp`);
  await refresh('last');
  await store.delete(CODEX);
  assert.equal(await store.read(CODEX), undefined);
});

test('a delete also removes what a refresh under way writes later', async () => {
  const refresh = Promise.withResolvers<Credential>();
  const refreshed = store.modify(CODEX, () => refresh.promise);
  const deleted = store.delete(CODEX);
  await store.modify(CLAUDE, async () => key('k')); // waits for nobody else
  store.clearAll();
  assert.equal(await store.read(CLAUDE), undefined);

  refresh.resolve(signIn);
  assert.deepEqual(await refreshed, signIn);
  await deleted;
  assert.equal(await store.read(CODEX), undefined);

  const failed = store.modify(CODEX, async () => assert.fail('refused'));
  const next = store.modify(CODEX, async () => signIn);
  await assert.rejects(failed, /refused/);
  assert.deepEqual(await next, signIn);
});

test('the clean-up removes the credentials of nobody and leaves all else', async () => {
  store.deleteUnlisted([]); // no folder yet
  await store.modify(CODEX, async () => signIn);
  for (const name of ['ai_anthropic_2.bin', 'ai_openai-codex_7.bin', 'anthropic.bin', 'note.txt', 'ai_xai_1.bin.tmp']) {
    writeFileSync(join(folder(), name), 'damaged');
  }
  store.deleteUnlisted([CODEX, CLAUDE]);
  const kept = ['ai_anthropic_2.bin', 'ai_openai-codex_1.bin', 'ai_xai_1.bin.tmp', 'note.txt'];
  assert.deepEqual(readdirSync(folder()).sort(), kept);
});
