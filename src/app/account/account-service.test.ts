import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startEmailSignIn } from '../../platform/zivra-account/index.ts';
import { startUtility } from '../../shell/chromium/program/utility.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import type { UtilityProcess } from '../../shell/types.ts';
import { OwnAccountService } from './account-service.ts';

test('the own service signs in, starts again where it has ended, and forgets everything when asked', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-own-account-'));
  const memory = createMemoryShell();
  const processes: UtilityProcess[] = [];
  const printed: string[] = [];
  const service = new OwnAccountService({
    shell: {
      notify: (notification) => memory.notify(notification),
      startUtility(...start) {
        processes.push(startUtility(...start));
        return processes.at(-1)!;
      },
    },
    file: join(folder, 'account-service.db'),
    keyHex: 'ab'.repeat(32),
    codeMinutes: 60,
    smtp: null,
    openExternal: (url) => void fetch(url),
    print: (line) => printed.push(line),
  });
  t.after(async () => {
    await service.deleteData();
    rmSync(folder, { recursive: true });
  });

  /** By a click on the notification, which opens the link. */
  async function signIn(path = '/zivra-account/callback'): Promise<string> {
    const { session } = await startEmailSignIn(await service.issuer(), 'ada@example.com', path);
    memory.notifications.at(-1)!.events.emit('click', undefined);
    return (await session).accountId;
  }

  const accountId = await signIn();
  const [code] = memory.notifications[0]!.title.match(/\d{6}$/)!;
  assert.ok(printed[0]!.includes(code));

  assert.equal(await signIn('/remote-access/callback'), accountId);
  const { title, body } = memory.notifications[1]!;
  assert.deepEqual([title, body], ['Turn on remote access', 'Click here to sign in ada@example.com.']);
  assert.doesNotMatch(printed[1]!, /code is/); // nobody could type it anywhere
  assert.equal(await service.issuer(), await service.issuer());

  const ended = new Promise((resolve) => processes[0]!.on('exit', resolve));
  processes[0]!.kill();
  await ended;
  assert.equal(await signIn(), accountId);

  await service.deleteData();
  assert.deepEqual(readdirSync(folder), []);
  assert.notEqual(await signIn(), accountId);
  assert.equal(processes.length, 3);
});

test('a service that cannot start says so', async () => {
  const service = new OwnAccountService({
    shell: { notify: () => assert.fail(), startUtility },
    file: '/dev/null/account-service.db',
    keyHex: null,
    codeMinutes: 60,
    smtp: null,
    openExternal() {},
    print() {},
  });
  await assert.rejects(service.issuer(), { message: 'the account service has ended' });
});
