/*
 * Drives `ProviderLogins` with scripted flows in place of the provider library and records what
 * reaches the user: messages sent and pages opened. Each flow receives the interaction that a
 * session hands to `login`, so events, questions and cancellation take their real path. The tests
 * wait one `setImmediate` wherever promise callbacks have to run before the next check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { LoginMessage } from '../../../shared/platform-contracts/models.ts';
import type { LoginInteraction } from './model-access.ts';
import { ProviderLogins } from './provider-logins.ts';

/**
 * Builds the service around one flow. `login` yields a connection id once the flow returns, and a
 * flow that throws makes the sign-in fail.
 */
function logins(flow: (interaction: LoginInteraction) => Promise<unknown>) {
  const sent: LoginMessage[] = [];
  const opened: string[] = [];
  const service = new ProviderLogins({
    login: async (provider, interaction) => {
      await flow(interaction);
      return `ai:${provider}:1`;
    },
    send: (message) => sent.push(message),
    openExternal: (url) => opened.push(url),
  });
  return { service, sent, opened };
}

test('only secure pages are opened, and other events pass as they come', async () => {
  const device = {
    type: 'device_code',
    userCode: 'A',
    verificationUri: 'https://a.example',
    intervalSeconds: 5,
  } as const;
  const { service, sent, opened } = logins(async ({ notify }) => {
    // Neither plain http, a file nor unparsable text gets through: such an event is dropped whole,
    // so it is missing from `sent` as well as from `opened`.
    for (const url of ['http://a.example', 'file:///etc/passwd', 'no address', 'https://a.example/']) {
      notify({ type: 'auth_url', url });
    }
    notify(device);
  });
  const sessionId = service.start('xai');
  await setImmediate();
  assert.deepEqual(opened, ['https://a.example/']);
  assert.deepEqual(sent, [
    { kind: 'event', sessionId, event: { type: 'auth_url', url: 'https://a.example/' } },
    { kind: 'event', sessionId, event: device },
    { kind: 'done', sessionId, ok: true, connectionId: 'ai:xai:1' },
  ]);
});

test('a question holds only what can be shown, and is answered once, in its own session', async () => {
  const answers: string[] = [];
  const withdrawn = new AbortController();
  // The function `more` could not be sent to a window, and the empty description says nothing;
  // both must be gone from the question.
  const options = [{ id: 'a', label: 'A', description: '', more: () => {} }];
  const { service, sent } = logins(async ({ prompt }) => {
    answers.push(await prompt({ type: 'select', message: 'Which?', options }));
    answers.push(await prompt({ type: 'text', message: 'What?', placeholder: '', signal: withdrawn.signal }));
  });
  const sessionId = service.start('xai');
  await setImmediate();
  const [question] = sent;
  assert.ok(question?.kind === 'prompt');
  const { promptId } = question;
  assert.deepEqual(question.prompt, { type: 'select', message: 'Which?', options: [{ id: 'a', label: 'A' }] });
  service.answer('another', promptId, 'x');
  service.cancel('another');
  // An empty string is a valid answer. The late one after it changes nothing, since a promise
  // settles only once.
  service.answer(sessionId, promptId, '');
  service.answer(sessionId, promptId, 'late');
  await setImmediate();
  assert.deepEqual(answers, ['']);
  assert.ok(sent[1]?.kind === 'prompt');
  assert.deepEqual(sent[1].prompt, { type: 'text', message: 'What?' });
  // Aborts only the signal of this question, not the session. The prompt rejects, the flow passes
  // that on, and the sign-in ends with the text of the rejection.
  withdrawn.abort();
  await setImmediate();
  assert.deepEqual(sent[2], { kind: 'done', sessionId, ok: false, error: 'Sign-in was cancelled' });
});

test('after a cancel no page is opened, no question is asked, and even a sign-in that went through has failed', async () => {
  // Holds the flow back until the session has been cancelled, so everything after the wait happens
  // too late.
  const { promise, resolve } = Promise.withResolvers<void>();
  const { service, sent, opened } = logins(async ({ notify, prompt }) => {
    await promise;
    notify({ type: 'auth_url', url: 'https://a.example/' });
    // The flow swallows the rejection and `login` returns a connection id, yet the session must
    // still report a failure because its signal is aborted.
    await assert.rejects(prompt({ type: 'secret', message: 'Key?' }), { message: 'Sign-in was cancelled' });
  });
  const sessionId = service.start('xai');
  service.cancel(sessionId);
  resolve();
  await setImmediate();
  assert.deepEqual(sent, [{ kind: 'done', sessionId, ok: false, error: 'Sign-in was cancelled' }]);
  assert.deepEqual(opened, []);
});
