/*
 * Plays AI providers on a local HTTP server and checks what a run tells the user when they fail.
 * The provider library's real client code talks to that server, so its own error texts and retries
 * are part of what is tested. One group goes through a whole execution and compares the final
 * error sentence. The other calls watchedAnswer directly, with short patience, to see the failure
 * kind and whether the toolkit may ask again. Each played provider must be disposed of, or its
 * server would keep the process alive.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, describe, test } from 'node:test';
import {
  type AssistantMessageEvent,
  type Credential,
  type CredentialStore,
  isRetryableAssistantError,
  type SimpleStreamOptions,
} from '@earendil-works/pi-ai';
import { builtinModels } from '@earendil-works/pi-ai/providers/all';
import { hasEnded, openExecution, until } from '../../../../app/agents/testing-execution.ts';
import { TEST_APP } from '../../../../app/agents/testing-harness.ts';
import { ModelFailure } from '../../../../shared/models/model-failure.ts';
import { formatModelRef } from '../../../../shared/models/model-ref.ts';
import { scriptedModel } from '../../testing.ts';
import type { ModelSelection } from '../toolkit/toolkit.ts';
import { renewAnswers, watchedAnswer } from './watched-answer.ts';

/**
 * These sentences are compared exactly with the error of the run, so a change of wording must be
 * made here too.
 */
const LIMIT = 'The AI account reached its usage limit. Pick another model or try later.';
const BUSY = 'The AI service is busy. Try again in a minute.';
const SIGN_IN = 'The AI account must sign in again on your desktop.';
const NOT_ALLOWED = 'The AI account may not use this model. Pick another model, or check your plan with the provider.';
const CONNECTION = 'The connection to the AI service failed. Check your network, then try again.';

const root = mkdtempSync(join(tmpdir(), 'provider-failures-'));
// Each run gets a folder of its own below this root, and they are removed together at the end.
after(() => rmSync(root, { recursive: true }));

type Respond = (response: ServerResponse) => unknown;

const refuse =
  (status: number, body: object): Respond =>
  (response) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));

/** Begins an answer with these events and leaves it open. */
const stream =
  (...events: { type: string }[]): Respond =>
  (response) => {
    // The response is never ended here, so a test must close the socket or let the answer be given
    // up for its silence.
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    for (const event of events) response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  };

/**
 * The shortest start of an answer with visible text: the message, a text block at index 0, and the
 * first words. Tests also take single events from it.
 */
const claudeText = [
  { type: 'message_start', message: { id: 'm', role: 'assistant', content: [], usage: { input_tokens: 1 } } },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: 'Well,' } },
];

/**
 * The cases cover codes, statuses and words as separate sources of a kind. The flagged input has
 * status 403 and mentions both flagging and credits. The signs for a refusal are tried before
 * those for a limit, so it counts as a refusal. The ended plan also has 403, but its words point
 * to sign-in, which doesn't override that status, so the result is that the model is not allowed.
 */
const cases: { name: string; provider: string; respond: Respond; error: string }[] = [
  {
    name: 'a wrong key',
    provider: 'openai',
    respond: refuse(401, { error: { type: 'invalid_request_error', code: 'invalid_api_key', message: 'Incorrect.' } }),
    error: SIGN_IN,
  },
  {
    name: 'a wrong key that counts as a wrong argument',
    provider: 'google',
    respond: refuse(400, {
      error: { code: 400, status: 'INVALID_ARGUMENT', message: 'Not valid.', details: [{ reason: 'API_KEY_INVALID' }] },
    }),
    error: SIGN_IN,
  },
  {
    name: 'an expired sign-in',
    provider: 'openai-codex',
    respond: refuse(401, { error: { code: 'token_expired', message: 'Could not parse your token.' } }),
    error: SIGN_IN,
  },
  {
    name: 'no credit, as a status',
    provider: 'openrouter',
    respond: refuse(402, { error: { code: 402, message: 'Add more to go on.' } }),
    error: LIMIT,
  },
  {
    name: 'no credit, in words only',
    provider: 'anthropic',
    respond: refuse(400, {
      type: 'error',
      error: { type: 'invalid_request_error', message: 'Your credit balance is too low.' },
    }),
    error: LIMIT,
  },
  {
    name: 'a used-up quota',
    provider: 'openai',
    respond: refuse(429, { error: { type: 'insufficient_quota', code: 'insufficient_quota', message: 'Exceeded.' } }),
    error: LIMIT,
  },
  {
    name: 'a plan that is used up for hours',
    provider: 'anthropic',
    // The code rate_limit_error alone would mean a busy service. The header asks for a wait of
    // 9,420 seconds, or 2 hours and 37 minutes, and that must turn it into a used-up limit.
    respond: (response) =>
      response
        .writeHead(429, { 'content-type': 'application/json', 'retry-after': '9420' })
        .end(JSON.stringify({ type: 'error', error: { type: 'rate_limit_error', message: 'Exceeded.' } })),
    error: LIMIT,
  },
  {
    name: 'an overloaded provider',
    provider: 'anthropic',
    respond: refuse(529, { type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }),
    error: BUSY,
  },
  {
    name: 'an overloaded provider that gives its status only in the body',
    provider: 'google',
    respond: refuse(503, { error: { code: 503, status: 'UNAVAILABLE', message: 'Try again later.' } }),
    error: BUSY,
  },
  {
    name: 'an overload in the middle of an answer',
    provider: 'anthropic',
    respond: stream(...claudeText, { type: 'error', error: { type: 'overloaded_error', message: 'Sorry' } } as never),
    error: BUSY,
  },
  { name: 'a closed socket', provider: 'openai', respond: (response) => response.destroy(), error: CONNECTION },
  { name: 'a closed socket', provider: 'google', respond: (response) => response.destroy(), error: CONNECTION },
  {
    name: 'a socket that closes in the middle of an answer',
    provider: 'anthropic',
    respond(response) {
      stream(...claudeText)(response);
      // The short delay lets the first words arrive, so the socket breaks within an answer rather
      // than before it.
      setTimeout(() => response.destroy(), 50);
    },
    error: CONNECTION,
  },
  {
    name: 'an answer that ends in the middle',
    provider: 'google',
    // The body ends properly but without a finishReason, and such an answer must count as broken
    // off, not as complete.
    respond: (response) =>
      response
        .writeHead(200, { 'content-type': 'text/event-stream' })
        .end(`data: ${JSON.stringify({ candidates: [{ content: { parts: [{ text: 'Well,' }] } }] })}\n\n`),
    error: CONNECTION,
  },
  {
    name: 'what it does not want to answer',
    provider: 'google',
    // The status is 200 and there is no candidate, so the block reason in the body is the one sign
    // of a refusal.
    respond: (response) =>
      response
        .writeHead(200, { 'content-type': 'text/event-stream' })
        .end(`data: ${JSON.stringify({ promptFeedback: { blockReason: 'PROHIBITED_CONTENT' } })}\n\n`),
    error: 'The AI service refuses something in this chat. Pick another model or start a new chat.',
  },
  {
    name: 'what it does not want to pass on',
    provider: 'openrouter',
    respond: refuse(403, { error: { code: 403, message: 'Your input was flagged. No credits were charged.' } }),
    error: 'The AI service refuses something in this chat. Pick another model or start a new chat.',
  },
  {
    name: 'a model that the account may not use',
    provider: 'openai',
    respond: refuse(404, { error: { code: 'model_not_found', message: 'You do not have access to it.' } }),
    error: NOT_ALLOWED,
  },
  {
    name: 'a plan that has ended',
    provider: 'anthropic',
    respond: refuse(403, {
      type: 'error',
      error: {
        type: 'permission_error',
        message: 'OAuth authentication is currently not allowed for this organization.',
      },
    }),
    error: NOT_ALLOWED,
  },
  {
    name: 'a mistake of the program',
    provider: 'anthropic',
    respond: refuse(400, { type: 'error', error: { type: 'invalid_request_error', message: 'tools: wrong' } }),
    error: 'The workload failed.',
  },
];

// The tests may overlap because each has its own server port or scripted model, and each run its
// own folder.
describe('a run says what the user can mend', { concurrency: true }, () => {
  for (const { name, provider, respond, error } of cases) {
    test(`${provider}: ${name}`, async () => {
      // Disposal at the end of the test also closes sockets that a case left open.
      await using played = await playProvider(provider, respond);
      assert.equal(await errorOfRun(played.model), error);
    });
  }

  test('a sign-in that cannot be refreshed, before the run and within it', async () => {
    const model = scriptedModel();
    // Fails while the model is being resolved, so no request is ever sent. The private wording of
    // this error must give way to the common sentence.
    const refused = async () => Promise.reject(new ModelFailure('sign-in', 'Claude sign-in expired.'));
    assert.equal(await errorOfRun(model, refused), SIGN_IN);

    const refusal = Object.assign(new Error('OAuth refresh failed for scripted'), { code: 'oauth' });
    // Now the model resolves, and the failure comes when the run asks for its credentials.
    model.models.getAuth = () => Promise.reject(refusal);
    assert.equal(await errorOfRun(model), SIGN_IN);
    // The same error object gains a cause, and getAuth rejects with it again. A refresh that
    // failed for want of a network must not tell the user to sign in.
    refusal.cause = new TypeError('fetch failed', { cause: new Error('getaddrinfo ENOTFOUND') });
    assert.equal(await errorOfRun(model), CONNECTION);
  });
});

const googleAnswer =
  (candidate: object): Respond =>
  (response) =>
    response
      .writeHead(200, { 'content-type': 'text/event-stream' })
      .end(`data: ${JSON.stringify({ candidates: [candidate] })}\n\n`);

test('Google is asked again after its limit for a minute, and after a call that is none', async () => {
  // The message below speaks of quota and billing, which by words alone would be a used-up limit.
  // This quota id for one minute and the short retryDelay have to outweigh it, or the run would
  // end with an error.
  const violations = [{ quotaId: 'GenerateRequestsPerMinutePerProjectPerModel-FreeTier' }];
  const message = 'You exceeded your current quota, please check your plan and billing details.';
  const details = [{ violations }, { retryDelay: '0.1s' }];
  const tooFast = refuse(429, { error: { code: 429, status: 'RESOURCE_EXHAUSTED', message, details } });
  const answers = [
    tooFast, // the provider library asks once more by itself
    tooFast,
    googleAnswer({ content: { parts: [] }, finishReason: 'MALFORMED_FUNCTION_CALL' }),
    googleAnswer({ content: { parts: [{ text: 'Well.' }] }, finishReason: 'STOP' }),
  ];
  // Each request takes the next answer. A request beyond the four would get no response and hang.
  await using played = await playProvider('google', (response) => answers.shift()?.(response));
  assert.equal(await errorOfRun(played.model), null);
  // An empty list proves that all four answers were needed: two refusals, a malformed call and the
  // final text.
  assert.deepEqual(answers, []);
});

test('OpenRouter is asked again once the minute of its free models is over', async () => {
  // One second ahead, in milliseconds. It travels inside the error body as metadata, not as a
  // header of the response itself.
  const headers = { 'X-RateLimit-Reset': String(Date.now() + 1_000) };
  const error = { code: 429, message: 'Rate limit exceeded: free-models-per-min.', metadata: { headers } };
  let requests = 0;
  await using played = await playProvider('openrouter', (response) => {
    requests++;
    refuse(429, { error })(response);
  });
  const { kinds, last } = await watch(played.model);
  // Two requests reach the server, but the failure is reported once.
  assert.deepEqual([kinds, requests], [['busy'], 2]);
  // The error must be one that the toolkit retries, and it may arrive only after the reset time.
  // Handed over earlier, it would lead to a retry within the same exhausted minute.
  assert.ok(
    last?.type === 'error' &&
      isRetryableAssistantError(last.error) &&
      Date.now() >= Number(headers['X-RateLimit-Reset']),
  );
});

/**
 * Shortened so that silence within text or after waking shows in 300 ms. The other wait is a full
 * minute, so a test that ended through it would be plainly slow.
 */
const PATIENCE = { withinTextMs: 300, otherwiseMs: 60_000, afterWakingMs: 300 };

test('an answer that stays silent after the computer has slept is cut off, so that the toolkit asks again', async () => {
  await using silent = await playProvider('anthropic', (response) => {
    // Sends message_start alone. No text block is open, so the patience within text doesn't apply
    // and the cut must come from the renewal.
    stream(claudeText[0]!)(response);
    // Leaves the first event time to arrive, then acts as the computer waking. Nothing follows, so
    // the answer is given up and reported as a failed connection that may be retried.
    setTimeout(renewAnswers, 200);
  });
  const { kinds, last } = await watch(silent.model);
  assert.deepEqual(kinds, ['connection']);
  assert.ok(last?.type === 'error' && isRetryableAssistantError(last.error));

  await using going = await playProvider('google', (response) => {
    // Here the renewal comes just before a complete answer. An answer that does go on after waking
    // must finish normally.
    renewAnswers();
    googleAnswer({ content: { parts: [{ text: 'Well.' }] }, finishReason: 'STOP' })(response);
  });
  assert.equal((await watch(going.model)).last?.type, 'done');
});

test('an answer that falls silent within its text is given up, one that thinks goes on', async () => {
  const thinking = { type: 'content_block_start', index: 0, content_block: { type: 'thinking', thinking: '' } };
  await using played = await playProvider('anthropic', (response) => {
    stream(claudeText[0]!, thinking)(response);
    const end = { type: 'content_block_stop', index: 0 };
    // The message has already started, so its event is dropped. The text block moves to index 1
    // because the thinking block holds 0.
    const text = claudeText.slice(1).map((event) => ({ ...event, index: 1 }));
    const write = (event: { type: string }) =>
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    // The pause is 900 ms, three times the patience within text, and falls inside the thinking
    // block. It must be survived, while the silence after the words that follow must not be.
    setTimeout(() => [end, ...text].forEach(write), 3 * PATIENCE.withinTextMs);
  });
  assert.deepEqual(await silentAnswer(played.model), ['thinking', 'Well,']);
});

test('a provider that says nothing until the connection ends is not asked again', async () => {
  // The socket closes after 600 ms, before any header was sent. Unlike the sockets closed at once
  // in the cases above, this is expected to count as silence and not as a lost connection.
  const respond: Respond = (response) => setTimeout(() => response.destroy(), 2 * PATIENCE.withinTextMs);
  await using played = await playProvider('anthropic', respond);
  assert.deepEqual(await silentAnswer(played.model), []);
});

/** What there is of an answer that is given up for its silence. */
async function silentAnswer(selection: ModelSelection): Promise<string[]> {
  const { kinds, last } = await watch(selection);
  assert.ok(last?.type === 'error' && last.error.stopReason === 'error');
  assert.deepEqual(kinds, ['silence']);
  assert.equal(isRetryableAssistantError(last.error), false); // else the toolkit would wait as long again
  // Text parts give their text and others their type, so a thinking block shows as the word
  // thinking. What had arrived before the cut must still be in the error message.
  return last.error.content.map((part) => (part.type === 'text' ? part.text : part.type));
}

async function watch({ model, models }: ModelSelection) {
  const kinds: unknown[] = [];
  const events: AssistantMessageEvent[] = [];
  const context = { messages: [{ role: 'user' as const, content: 'Go', timestamp: 0 }] };
  const send = (options: SimpleStreamOptions) => models.streamSimple(model, context, options);
  // Failures are collected in order through onFailure, so a test can see both their kind and how
  // often they were reported.
  const request = { model, options: undefined, needsReply: true, send, onFailure: (kind: unknown) => kinds.push(kind) };
  for await (const event of watchedAnswer(request, PATIENCE)) events.push(event);
  // The last event tells how the answer ended, and it is undefined if there was none.
  return { kinds, last: events.at(-1) };
}

async function errorOfRun(model: ModelSelection, resolve?: () => Promise<ModelSelection>) {
  // A new folder for each call keeps runs apart. Without resolve, the execution is given undefined
  // there and works with the model passed in.
  await using opened = await openExecution(mkdtempSync(join(root, 'f-')), model, {}, resolve);
  const request = { profile: 'main', model: formatModelRef(model), message: 'Go', requestKey: randomUUID() };
  const { runId } = await opened.service.start(TEST_APP.id, request);
  // Starting returns before the run is over, so its error is read once it has ended. It is null
  // for a run that succeeded.
  return (await until(opened, runId, hasEnded)).error;
}

/** The provider library's own model of a provider that answers from this computer. */
async function playProvider(provider: string, respond: Respond): Promise<{ model: ModelSelection } & AsyncDisposable> {
  // The request body must be drained, since Node emits end only when the data has been consumed.
  const server = createServer((request, response) => request.resume().on('end', () => respond(response)));
  server.on('upgrade', () => {}); // silent, like a kept connection once the network has changed
  // Port 0 lets the system choose a free one, which is what allows the tests to run at the same
  // time.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const models = builtinModels({ credentials: credentialsOf(provider) });
  // Copies a real model of the library and redirects it to the local server. The context window
  // must hold at least 128,000 tokens.
  const model = { ...models.getModels(provider).find(({ contextWindow }) => contextWindow >= 128_000)!, baseUrl };
  // Narrows the provider to this one model, so that a lookup by provider finds the redirected
  // copy.
  models.setProvider({ ...models.getProvider(provider)!, getModels: () => [model] });
  return {
    model: { connection: `ai:${provider}:1`, modelId: model.id, model, models },
    async [Symbol.asyncDispose]() {
      // Many answers are left open on purpose, and close alone waits for such connections to end.
      server.closeAllConnections();
      server.close();
    },
  };
}

function credentialsOf(provider: string): CredentialStore {
  const claims = { 'https://api.openai.com/auth': { chatgpt_account_id: 'account' } };
  // Shaped like a JSON web token, three parts joined by dots, with the claims in the middle one.
  // The outer parts are mere fillers.
  const access = `x.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.x`;
  // Three providers use a plain key, and the others get an OAuth credential whose expiry lies so
  // far ahead that no refresh falls due.
  const credential: Credential = ['openai', 'google', 'anthropic'].includes(provider)
    ? { type: 'api_key', key: 'key' }
    : { type: 'oauth', access, refresh: 'refresh', expires: Number.MAX_SAFE_INTEGER };
  return {
    read: async () => credential,
    list: async () => [],
    // Ignores the requested change and returns the same credential, so the store stays constant
    // throughout a test.
    modify: async () => credential,
    delete: async () => {},
  };
}
