/*
 * Plays whole scripted turns without a model or real tools and checks the tool calls and the
 * reply. `play` starts with one user message, asks the step for the next part and adds the tool's
 * result to the same context until a text comes. The cases therefore list the names of the calls
 * in order, with the reply at the end. A step that does not answer the text shows up as
 * `(echoed)`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Context, ToolResultMessage } from '@earendil-works/pi-ai';
import { askUserStep, browserToolStep, submitStep } from './browser-steps.ts';
import { phoneChatStep, platformStep } from './chat-steps.ts';
import type { StepAnswer } from './scripted-turns.ts';

/**
 * What a tool gives back; an `Error` makes it a failed call.
 */
type Answer = (name: string) => unknown;

/** Plays a whole turn; `answer` stands for the tools. Gives the names of the calls, then the reply. */
function play(text: string, step: (context: Context) => StepAnswer | null, answer: Answer = () => ({})): string[] {
  const context: Context = { messages: [{ role: 'user', content: text, timestamp: 0 }] };
  const played: string[] = [];
  // Stops a turn that does not end. The longest one here has 60 calls and a reply, so it stays
  // below the limit.
  while (played.length < 70) {
    const next = step(context);
    if (!next) return ['(echoed)'];
    const part = next.content.at(-1)!;
    if (part.type !== 'toolCall') return [...played, part.type === 'text' ? part.text : ''];
    // The number in the id is the position in the turn, from 0, so the third call of a phone turn
    // is `phone-chat-2`.
    assert.match(part.id, new RegExp(`^(platform|phone-chat|website|chat-(?:browser|submit|ask))-${played.length}$`));
    played.push(part.name);
    const given = answer(part.name);
    const isError = given instanceof Error;
    // A failure is plain text, while other results are JSON, so a script that parses a failure has
    // to expect an exception.
    const result = isError ? given.message : JSON.stringify(given);
    const { id: toolCallId, name: toolName } = part;
    const message = { role: 'toolResult', toolCallId, toolName, content: [{ type: 'text', text: result }], isError };
    // Added to the context that the step reads next time, which is how it learns how far the turn
    // has got.
    context.messages.push({ ...message, timestamp: 0 } as ToolResultMessage);
  }
  return played;
}

const page = 'http://127.0.0.1:4180/';
const elements = ['article', 'h1', 'span', 'button'].map((tag) => ({ tag, selector: tag }));

/** Answers one after the other, by tool. The last one of a tool stays. */
function inTurn(answers: Record<string, object[]>): Answer {
  // With `queued`, `running` and `interrupted` for one tool, the third and later calls get
  // `interrupted`. The lists are used up on the way, so they serve one turn only.
  return (name) => (answers[name]!.length > 1 ? answers[name]!.shift() : answers[name]![0]);
}

/**
 * Fits several tools at once: a revision for reads, both phrases the guide check looks for and the
 * state of a successful write.
 */
const file = { entry: { revision: 'r1' }, content: 'apps_preview client.cap.call', state: 'ok' };

for (const { text, answer, played } of [
  {
    text: 'Change the chat shell note.',
    answer: () => file,
    played: ['fs_read', 'fs_write', 'Changed the chat shell note.'],
  },
  {
    text: 'Read the mini app development skill and SDK guide.',
    answer: () => file,
    played: ['fs_read', 'fs_read', 'Read the mini app skill and SDK guide from VFS.'],
  },
  {
    text: 'Create a virtual mini app.',
    // Three starter files are offered, but two writes are expected, since the script takes the
    // first two.
    answer: () => ({ ...file, starter: [{ key: 'manifest.json' }, { key: 'main.html' }, { key: 'more.js' }] }),
    played: [
      ...['apps_describe', 'fs_mkdir', 'fs_write', 'fs_write', 'fs_stat', 'apps_preview'],
      'App source is ready to preview in Apps.',
    ],
  },
  {
    text: 'Search the web for node.js. and more.',
    // The full stop inside the query does not end it.
    answer: () => ({ state: 'login_required', results: [] }),
    played: ['web_search', 'Web search: login_required.'],
  },
  {
    text: 'Change the chat shell note.',
    // The read works and the write fails, so the turn ends with the text of the failed call.
    answer: (name: string) => (name === 'fs_write' ? new Error('denied') : file),
    played: ['fs_read', 'fs_write', 'Failed: denied'],
  },
  {
    text: 'Send the phone file.',
    answer: (name: string) => (name === 'send_file_to_phone' ? new Error('no') : file),
    played: ['fs_stat', 'send_file_to_phone', 'Phone file request was refused.'],
  },
  {
    text: 'Read the empty file card.',
    answer: () => new Error('not there'),
    played: ['fs_read', 'File read was refused.'],
  },
  {
    text: 'Save a virtual reference note.',
    // A conflict is an ordinary result, not an error, so the script and not the refusal text words
    // the reply.
    answer: () => ({ state: 'conflict' }),
    played: ['fs_write', 'Virtual file changed.'],
  },
  {
    text: `Create a website command for ${page}`,
    answer: (name: string) => (name === 'browser_workflow' ? { state: 'source_changed' } : { elements }),
    played: [
      ...['fs_read', 'apps_describe', 'browser_inspect', 'browser_workflow', 'browser_workflow'],
      'Website verification failed.',
    ],
  },
  {
    text: 'Run the website command and save its skill.',
    answer: inTurn({
      scripts_catalog: [{ apps: [{ revision: 'r1' }] }],
      scripts_run: [{ runId: 'a' }],
      scripts_get: [{ state: 'queued' }, { state: 'running' }, { state: 'interrupted', result: null }],
    }),
    played: [
      ...['scripts_catalog', 'scripts_run', 'scripts_get', 'scripts_get', 'scripts_get'],
      'Installed command verification failed.',
    ],
  },
  {
    text: `Check a slow browser session for ${page}`,
    answer: () => ({ sessionId: 'a' }),
    played: [
      ...['browser_openSession', 'ask_user', 'browser_cdp', 'browser_closeSession'],
      'Raw browser command succeeded after the wait.',
    ],
  },
  {
    text: `Open ${page} and read the form.`,
    answer: () => ({ fields: [{}, {}] }),
    played: ['open_page', 'scan_form', 'Read the form: 2 fields.'],
  },
  {
    text: `Open ${page} and keep reading it.`,
    // One opening, 59 scans and the reply make 61 entries.
    answer: () => ({}),
    played: ['open_page', ...Array(59).fill('scan_form'), 'Done reading.'],
  },
  { text: `Open a raw browser session for ${page}more`, answer: () => ({}), played: ['(echoed)'] },
  { text: 'create a virtual mini app.', answer: () => ({}), played: ['(echoed)'] },
]) {
  // Website texts go in by `phoneChatStep` too, which passes them on.
  test(`"${text}" ends with "${played.at(-1)}"`, () => assert.deepEqual(play(text, phoneChatStep, answer), played));
}

const form = {
  fields: [
    { id: 'f0:1', label: 'Preferred name' },
    { id: 'f0:2', label: 'Email *' },
  ],
  attributes: ['Email'],
};
/**
 * Tools without an answer of their own get the form with `ok: true`, which suits both the scan and
 * the fill.
 */
const onForm = (answers: Record<string, unknown>) => (name: string) => answers[name] ?? { ...form, ok: true };
for (const { step, text, answers, played } of [
  {
    step: browserToolStep,
    text: 'Fill only my email using your browser tools.',
    answers: { done: new Error('Tool done not found') },
    played: ['scan_form', 'fill_field', 'done', 'Email filled directly in chat.'],
  },
  {
    step: submitStep,
    text: 'Submit it.',
    answers: { submit: { ok: false, error: 'no button' } },
    played: ['submit', 'Submit failed: no button'],
  },
  {
    step: askUserStep,
    text: 'Ask me for my preferred name, then fill it.',
    answers: { ask_user: { state: 'answered', answer: 'Ada', pii: true } },
    played: ['ask_user', 'scan_form', 'fill_field', 'Preferred name filled.'],
  },
  {
    step: askUserStep,
    text: 'Ask me for my preferred name, then fill it.',
    answers: { ask_user: new Error('cancelled') },
    played: ['ask_user', 'No answer; left Preferred name blank.'],
  },
]) {
  test(`"${text}" ends with "${played.at(-1)}"`, () => assert.deepEqual(play(text, step, onForm(answers)), played));
}

test('a question that stays open does not keep the profile from being read', () => {
  const profile = { id: '1', version: 3, fields: [] };
  const answer = (denied: string) => (name: string) => (name === denied ? new Error('denied') : { profile });
  const calls = ['ask_user', 'profile_get', 'profile_update'];
  for (const [denied, reply] of [
    ['', 'Platform report complete.'],
    ['ask_user', 'Profile save was denied.'],
    ['profile_update', 'Profile save was denied.'],
  ] as const) {
    // All three calls are expected even when the question is denied; just the reply changes.
    assert.deepEqual(play('Ask a question and save a profile note.', platformStep, answer(denied)), [...calls, reply]);
  }
});
