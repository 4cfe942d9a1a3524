/*
 * Tests ProviderSignIn against a fake platform, with no browser or network. The helper records
 * calls as short strings and lets a test send stream messages by hand. Each test controls when the
 * start is answered, since the order of that answer, the messages and the end of the sign-in is
 * what matters here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LoginMessage } from '../../src/shared/platform-contracts/models.ts';
import { ProviderSignIn, type SignInDeps } from './provider-sign-in.ts';

/**
 * `start` is the promise that `models.loginStart` returns; all other calls succeed at once.
 */
function open(start: Promise<unknown>) {
  const calls: string[] = [];
  let tell = (_message: LoginMessage) => {};
  let signedIn: string | undefined;
  const signIn = new ProviderSignIn({
    call: ((name: string, args: { sessionId?: string; value?: string }) => {
      // Absent arguments are filtered out, so an entry reads `models.loginAnswer s1 42` or just
      // `models.loginStart`. The prompt id is not recorded.
      calls.push([name, args.sessionId, args.value].filter(Boolean).join(' '));
      return name === 'models.loginStart' ? start : Promise.resolve({});
    }) as SignInDeps['call'],
    watch: ((_name: string, _args: object, onMessage: typeof tell) => {
      tell = onMessage;
      return () => calls.push('unwatch');
    }) as SignInDeps['watch'],
    onSignedIn(connectionId) {
      signedIn = connectionId;
    },
  });
  // `tell` and `signedIn` are wrapped because the variables change later. Handing out `tell`
  // itself would give the empty function from before `start` began to watch.
  return { signIn, calls, tell: (message: LoginMessage) => tell(message), signedIn: () => signedIn };
}

const prompt = (sessionId: string, message: string): LoginMessage => ({
  kind: 'prompt',
  sessionId,
  promptId: 'p1',
  prompt: { type: 'manual_code', message },
});

test('what comes before the answer of the start is kept, and other sign-ins are not heard', async () => {
  const start = Promise.withResolvers<unknown>();
  const { signIn, calls, tell, signedIn } = open(start.promise);
  signIn.start('xai');
  // No session id is known yet, so these three messages are held back. Only after the start
  // resolves with `s1` can the one for `s2` be told apart and dropped.
  tell({ kind: 'event', sessionId: 's1', event: { type: 'auth_url', url: 'https://a.example' } });
  tell(prompt('s2', 'Another one'));
  tell(prompt('s1', 'Paste the code'));
  start.resolve({ sessionId: 's1' });
  // Lets the pending promise callbacks run first, so that the code after the awaited start has
  // finished.
  await new Promise(setImmediate);
  const { phase, link } = signIn.state.getState();
  assert.equal(phase.kind === 'prompt' && phase.prompt.message, 'Paste the code');
  assert.equal(link?.type, 'auth_url');
  signIn.answer('42');
  assert.equal(signIn.state.getState().phase.kind, 'starting');
  tell({ kind: 'done', sessionId: 's1', ok: true, connectionId: 'ai:xai:1' });
  assert.equal(signedIn(), 'ai:xai:1');
  // A finished sign-in neither unwatches nor cancels by itself; that is left to the call that
  // `start` returned.
  assert.deepEqual(calls, ['models.loginStart', 'models.loginAnswer s1 42']);
});

test('a sign-in that was left before it had started is cancelled, and says nothing more', async () => {
  const start = Promise.withResolvers<unknown>();
  const { signIn, calls, tell } = open(start.promise);
  // Ends the sign-in at once, before there is a session id to cancel. The cancel can therefore
  // come only after `unwatch`, once the start is answered.
  signIn.start('xai')();
  start.resolve({ sessionId: 's1' });
  await new Promise(setImmediate);
  tell({ kind: 'done', sessionId: 's1', ok: false, error: 'Sign-in was cancelled' });
  assert.deepEqual(calls, ['models.loginStart', 'unwatch', 'models.loginCancel s1']);
  assert.equal(signIn.state.getState().phase.kind, 'starting');
});

test('a refused start says why', async () => {
  const { signIn } = open(Promise.reject(new Error('Grok has no sign-in')));
  signIn.start('xai');
  await new Promise(setImmediate);
  assert.deepEqual(signIn.state.getState().phase, { kind: 'failed', error: 'Grok has no sign-in' });
});
