/*
 * Signs in by email code through calls made from the app's own page, without clicking anything,
 * and then reads the log and kills the program.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';
import { signInCode } from './sign-in-code.ts';

test('the program signs its user in without any server, and takes its service along when it is killed', async () => {
  // Stops the app at the end of the test even when an assertion fails.
  await using app = await startApp({ mode: 'start' });
  const page = await app.view('app://local/');
  const call = async (entry: string, args = {}) => {
    const answer = await page.evaluate(`platform.call(${JSON.stringify(entry)}, ${JSON.stringify(args)})`);
    return (answer as { result: unknown }).result;
  };

  const email = 'ada@example.com';
  assert.deepEqual(await call('zivraAccount.startEmailSignIn', { email }), { pending: 'email', email, error: null });
  // The code exists only after the call above has started the sign-in.
  const code = await signInCode(app);
  assert.deepEqual(await call('zivraAccount.verifyCode', { code }), { pending: null, email: null, error: null });
  assert.partialDeepStrictEqual((await call('onboarding.complete')) as object, { signedIn: true, email, done: true });

  const log = app.log();
  // An empty log would pass the loop below without showing anything.
  assert.ok(log.length > 0);
  for (const secret of [code, email]) assert.ok(!log.includes(secret));
  await app.stop('SIGKILL'); // fails when a process is left
});
