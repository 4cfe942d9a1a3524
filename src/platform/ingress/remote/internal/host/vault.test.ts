/*
 * Tests the vault on real files, with a played secret store that seals by XOR. One test follows
 * the normal life of the secrets, a table of damages shows what is refused, and the last one kills
 * processes while they write. The common rule is that a secret which cannot be read is an error
 * and not an absence: the vault must not quietly make a new key in place of a damaged one. Each
 * vault has its own temporary folder, which goes when the test ends.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { PlayedSecretStore } from './testing-secrets.ts';
import { RemoteAccessVault, type VaultError } from './vault.ts';

const CREDENTIAL = { installationId: '3f2b8a54-9c1d-4e7f-8a6b-1c2d3e4f5a6b', credential: 'c'.repeat(43) };
/**
 * 512 characters is the greatest length accepted; 513 is refused further down.
 */
const OTHER = { ...CREDENTIAL, credential: 'd'.repeat(512) };

function createVault(t: TestContext, storage = new PlayedSecretStore()) {
  const parent = mkdtempSync(join(tmpdir(), 'vault-'));
  t.after(() => rmSync(parent, { recursive: true }));
  // Not created here, as the vault has to make it itself, with the right mode.
  const folder = join(parent, 'remote-access');
  const file = (slot: string, environment = 'production') => join(folder, `${slot}-${environment}.bin`);
  return { storage, folder, file, vault: new RemoteAccessVault(folder, storage, 'linux') };
}

/**
 * `assert.throws` compares just the listed properties, so the wording of the message is free to
 * change.
 */
const failsWith = (code: VaultError['code']) => ({ name: 'VaultError', code });
/**
 * The mode also holds the type of the file. The mask leaves the permission bits, 0o600 for a
 * private file.
 */
const modeOf = (path: string) => statSync(path).mode & 0o777;

test('the vault keeps its secrets sealed, in files for the user alone', (t) => {
  const { vault, folder, file } = createVault(t);
  assert.equal(vault.hasIdentity('production'), false);
  assert.equal(vault.loadInstallation('production'), null);
  // Asking must leave no trace: neither of the two reads above may create the folder.
  assert.equal(existsSync(folder), false);

  vault.saveInstallation('production', CREDENTIAL);
  vault.saveInstallation('production', OTHER);
  assert.deepEqual(vault.loadInstallation('production'), OTHER);
  assert.equal(vault.loadInstallation('staging'), null);
  const identity = vault.loadOrCreateIdentity('production');
  assert.deepEqual(vault.loadOrCreateIdentity('production'), identity);
  assert.deepEqual([folder, file('installation'), file('identity')].map(modeOf), [0o700, 0o600, 0o600]);
  // One file per secret, so the second save left no temporary file behind.
  assert.equal(readdirSync(folder).length, 2);

  vault.clearAll();
  assert.equal(existsSync(folder), false);
  // A different key shows that the old one is really gone, and not just hidden.
  assert.notDeepEqual(vault.loadOrCreateIdentity('production'), identity);
});

type Vault = ReturnType<typeof createVault>;

const damages: { name: string; code: VaultError['code']; damage(vault: Vault): void }[] = [
  { name: 'a folder that others may read', code: 'unsafe_file', damage: ({ folder }) => chmodSync(folder, 0o755) },
  {
    name: 'a file that others may read',
    code: 'unsafe_file',
    damage: ({ file }) => chmodSync(file('identity'), 0o644),
  },
  {
    name: 'a link in place of the folder',
    code: 'unsafe_file',
    // The link leads to the same folder with its proper mode, so the link itself is the one thing
    // left to refuse.
    damage({ folder }) {
      renameSync(folder, `${folder}-moved`);
      symlinkSync(`${folder}-moved`, folder);
    },
  },
  {
    name: 'a link in place of a file',
    code: 'unsafe_file',
    // The target is a good file here too, with its mode and content unchanged.
    damage({ file }) {
      renameSync(file('identity'), file('moved'));
      symlinkSync(file('moved'), file('identity'));
    },
  },
  { name: 'a large file', code: 'unsafe_file', damage: ({ file }) => truncateSync(file('identity'), 4_097) },
  { name: 'half a file', code: 'corrupt', damage: ({ file }) => truncateSync(file('identity'), 40) },
  {
    name: "another user's file",
    code: 'corrupt',
    damage({ file }) {
      // The text has the right form, so the foreign mask alone must cause the refusal. Sealed with
      // 0x17 and opened with 0x5a, the leading `{"` comes back as `6o`, which is no JSON.
      const text = JSON.stringify({ v: 1, slot: 'identity', environment: 'production', privateKey: 'A'.repeat(43) });
      writeFileSync(file('identity'), new PlayedSecretStore(0x17).encrypt(text));
    },
  },
  {
    name: 'the file of the other secret',
    code: 'corrupt',
    // Sealed by the same store, it opens well. The refusal has to come from what is inside.
    damage: ({ file }) => copyFileSync(file('installation'), file('identity')),
  },
  {
    name: 'the file of another environment',
    code: 'corrupt',
    // Works because the test makes an identity for staging as well. The rename puts it over the
    // one for production.
    damage: ({ file }) => renameSync(file('identity', 'staging'), file('identity')),
  },
  {
    name: 'a store that protects nothing',
    code: 'unprotected',
    // The files stay intact. Here the backend's name is the reason, read anew after the secrets
    // were written.
    damage({ storage }) {
      storage.backendName = 'basic_text';
    },
  },
];

for (const { name, code, damage } of damages) {
  test(`the vault refuses ${name}, and replaces no key`, (t) => {
    const made = createVault(t);
    const { vault, folder, file } = made;
    vault.saveInstallation('production', CREDENTIAL);
    for (const environment of ['production', 'staging']) vault.loadOrCreateIdentity(environment);
    damage(made);
    // Read after the damage, so the comparison below covers what the refused calls did and not the
    // damage.
    const before = readFileSync(file('identity'));
    // It must throw and not answer false, which a caller would take as leave to start afresh.
    assert.throws(() => vault.hasIdentity('production'), failsWith(code));
    assert.throws(() => vault.loadOrCreateIdentity('production'), failsWith(code));
    assert.deepEqual(readFileSync(file('identity')), before);
    // Clearing has to work on damaged files too, since it is the way out of this state.
    vault.clearAll();
    assert.equal(existsSync(folder), false);
  });
}

test('the vault writes neither a credential that no header can carry nor over a file that is not safe', (t) => {
  const { vault, file } = createVault(t);
  vault.saveInstallation('production', CREDENTIAL);
  // One character too short, one too long, a blank inside and a line break at the end. The last
  // two are of a valid length, so the characters alone are at fault.
  for (const credential of ['c'.repeat(15), 'c'.repeat(513), `${'c'.repeat(20)} c`, `${'c'.repeat(20)}\n`]) {
    const refused = { ...CREDENTIAL, credential };
    assert.throws(() => vault.saveInstallation('production', refused), failsWith('corrupt'));
  }
  assert.deepEqual(vault.loadInstallation('production'), CREDENTIAL);
  chmodSync(file('installation'), 0o644);
  assert.throws(() => vault.saveInstallation('production', OTHER), failsWith('unsafe_file'));
  // With the mode put back the old credential loads again, so the refused save had not touched the
  // content.
  chmodSync(file('installation'), 0o600);
  assert.deepEqual(vault.loadInstallation('production'), CREDENTIAL);
});

test('a kill in the midst of a write leaves one whole secret', async (t) => {
  // A script given by `--eval` does not lie beside these modules, so they are passed as full URLs,
  // quoted to become string literals in it.
  const modules = ['vault.ts', 'testing-secrets.ts'].map((name) => JSON.stringify(import.meta.resolve(`./${name}`)));
  const killOne = async () => {
    const { vault, folder } = createVault(t);
    vault.saveInstallation('production', CREDENTIAL);
    // The child says 'writes' once it has loaded everything, then saves without end in lengths
    // from 16 to 512 and round again. The changing length makes a mixture of two writes easy to
    // notice.
    const script = `
      const [{ RemoteAccessVault }, { PlayedSecretStore }] = await Promise.all([${modules.map((it) => `import(${it})`)}]);
      const vault = new RemoteAccessVault(${JSON.stringify(folder)}, new PlayedSecretStore(), 'linux');
      const kept = vault.loadInstallation('production');
      process.stdout.write('writes');
      for (let size = 16; ; size = size === 512 ? 16 : size + 1) {
        vault.saveInstallation('production', { ...kept, credential: 'e'.repeat(size) });
      }`;
    const child = spawn(process.execPath, ['--input-type=module', '--eval', script], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Without this wait the kill could hit the start of the process, before there is any write to
    // interrupt.
    await once(child.stdout, 'data');
    await setTimeout(Math.random() * 10); // at any moment of any write
    child.kill('SIGKILL');
    await once(child, 'exit');
    // Either the parent's 43 letters, if no write was finished, or one whole credential of the
    // child. A torn file would fail to load.
    assert.match(vault.loadInstallation('production')!.credential, /^(?:c{43}|e{16,512})$/);
    // Whatever the killed write left in the folder must not block the next one.
    vault.saveInstallation('production', OTHER);
    assert.deepEqual(vault.loadInstallation('production'), OTHER);
  };
  await Promise.all([killOne(), killOne(), killOne()]);
});
