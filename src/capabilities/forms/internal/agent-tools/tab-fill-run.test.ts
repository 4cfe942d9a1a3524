/*
 * Runs `createTabFillRun` on fake tabs and without a browser, to check which tab a tool call works
 * on, what a picture or a text hides, and how a call fails without a page or a run. `createTab`
 * builds a bridge that notes keys and readiness in `done`, and each test adds the operations that
 * it needs. `startRun` takes the current tab as a function, so a test can switch tabs in the
 * middle of a call. The tests of privacy build their run directly, since they need answers that
 * grow after the run was created.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { createTabFillRun, type DrivenTab } from './tab-fill-run.ts';
import { answerOf, callTool } from './testing-calls.ts';
import { FILL_TOOLS } from './tools/index.ts';

/** A tab that notes what is done to it once it is ready. */
function createTab(tabId: string, operations: Partial<BrowserBridge> = {}): DrivenTab & { done: string[] } {
  // The same array is returned and written to by the closures below, so a test sees each entry as
  // soon as it is made.
  const done: string[] = [];
  const bridge: Partial<BrowserBridge> = {
    init: async () => void done.push('ready'),
    evaluate: async () => {},
    // The action has to be run here, or what a tool does inside it would never reach the tab. The
    // empty list says that no dialog came up.
    dialogsDuring: async (action) => {
      await action();
      return [];
    },
    keyboardPress: async (key) => void done.push(key),
    ...operations,
  };
  return { tabId, bridge: bridge as BrowserBridge, done };
}

function startRun(current: () => Promise<DrivenTab>) {
  return createTabFillRun({ source: { current }, profile: {}, signal: new AbortController().signal });
}

test('a tool call stays on the tab that it touched first', async () => {
  const second = createTab('second');
  const first = createTab('first', {
    // Moves the user in the middle of the click. Both `first` and `current` may be named before
    // they are assigned, as these functions run only once a tool is called.
    async refreshAddressIndex() {
      current = second; // the user goes to another tab
    },
    resolveByNameAll: async () => [],
    listVisibleComboboxOptions: async () => [],
    clickByText: async (text) => void first.done.push(`click ${text}`),
  });
  let current = first;
  const run = startRun(async () => current);

  assert.deepEqual(await answerOf(run, 'click', { target: 'Next' }), { ok: true });
  // A new call pins its tab anew, so this key goes to the second tab although the click before it
  // stayed on the first.
  assert.deepEqual(await answerOf(run, 'press_key', { key: 'Tab' }), { ok: true });
  assert.equal(first.done.at(-1), 'click Next');
  // The set folds repeated "ready" entries, as a bridge may be made ready more than once. No click
  // may show up here.
  assert.deepEqual([...new Set(second.done)], ['ready', 'Tab']);
});

test('a picture covers what the user has answered in confidence by then, but for a plain "Yes"', async () => {
  const covered: string[][] = [];
  const tab = createTab('only', {
    // Other scripts run through the same operation, so only a call that brings entries is noted.
    // Each picture adds one list to `covered`.
    async evaluateIsolated(_, mask) {
      const { entries } = mask as { entries?: { value: string; token: string }[] };
      if (entries) covered.push(entries.map(({ value, token }) => `${token} ${value}`));
      return true;
    },
    cdpSend: async () => ({ result: {}, text: [] }) as never,
    screenshot: async () => Buffer.from('picture'),
  });
  const answers = [{ token: '__PII_ANSWER_1__', value: 'Rex' }];
  const { signal } = new AbortController();
  const { privacy } = createTabFillRun({
    source: { current: async () => tab },
    profile: { City: 'Rome' },
    answers: () => answers,
    signal,
  });
  await privacy.maskImage('');
  // Pushed after the run was created: `takePicture` asks for the answers at each picture, so the
  // second one must cover the newcomer too.
  answers.push({ token: '__PII_ANSWER_2__', value: 'Yes' }, { token: '__PII_ANSWER_3__', value: 'Mia' });
  await privacy.maskImage('');
  const first = ['__PII_CITY__ rome', '__PII_ANSWER_1__ rex'];
  // The second list is the first and one more entry. The token of "Yes" is missing, or a picture
  // would have boxes over a word that stands everywhere.
  assert.deepEqual(covered, [first, [...first, '__PII_ANSWER_3__ mia']]);
});

test('a text hides what the user has answered in confidence, also as the page writes it', () => {
  // The first four have 6 to 100 characters and one that is no letter, so they are also looked for
  // in other spellings. "Single" has only letters, "12" is too short, and the last is far too
  // long: these three must leave the text alone.
  const answers = [
    { token: '__PII_ANSWER_1__', value: '078051120' },
    { token: '__PII_ANSWER_2__', value: '+1 415 555 0199' },
    { token: '__PII_ANSWER_3__', value: 'Ana Garcia' },
    { token: '__PII_ANSWER_4__', value: 'DE89370400440532013000' },
    ...['Single', '12', 'x'.repeat(60_000)].map((value) => ({ token: '__PII_ANSWER_5__', value })),
  ];
  const { fill } = createTabFillRun({
    source: { current: () => assert.fail() },
    profile: { 'Full Name': 'Ana Garcia' },
    answers: () => answers,
    signal: new AbortController().signal,
  });
  // Comes after the run but before `pin()`, which reads the answers when it is called. The
  // scrubber of the run itself was built earlier and would not know this one.
  answers.push({ token: '__PII_ANSWER_6__', value: 'Mia Lindgrove' });
  const text = '078-05-1120, (415) 555-0199, ANA GARCIA, DE89 3704 0044 0532 0130 00, 12 single, MIA LIND\u00adGROVE';
  // The full name gets the token of the profile, though an answer has the same value. The
  // telephone number is found without its +1, and the soft hyphen inside the last name is moved
  // behind the token.
  assert.equal(
    fill.pin!().privacy.redactText(text),
    '__PII_ANSWER_1__, __PII_ANSWER_2__, __PII_FULL_NAME__, __PII_ANSWER_4__, 12 single, __PII_ANSWER_6__\u00ad',
  );
});

test('a page that cannot open its form frames has none', async () => {
  const run = startRun(async () => createTab('only'));
  assert.deepEqual(await answerOf(run, 'detect_form_frame'), { ok: true, kind: 'no-iframe-form' });
});

test('without a page every tool fails with the reason, but for the one that needs none', async () => {
  const run = startRun(() => Promise.reject(new Error('No page is open.')));
  // One object serves all tools, each of which takes the keys that it knows.
  const params = { target: 'Next', key: 'Tab', url: 'https://example.com', ops: [] };
  assert.deepEqual(await answerOf(run, 'update_panel', params), { ok: true });
  for (const { name } of FILL_TOOLS.filter((it) => it.name !== 'update_panel')) {
    await assert.rejects(callTool(run, name, params), { message: 'No page is open.' }, name);
  }
});

test('without a run every tool fails', async () => {
  const context = { abortSignal: undefined };
  for (const tool of FILL_TOOLS) {
    const call = tool.execute('call', {}, () => {}, {}, null, context);
    await assert.rejects(call, { message: 'This workload run has no fill context' }, tool.name);
  }
});
