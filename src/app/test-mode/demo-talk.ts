/*
 * Chooses the demo's answer from the user's last message alone. A wish starts a script, which
 * playTurn replays with the turn's results; other texts get a fixed reply or an explanation that
 * quotes them, followed by the list of wishes. Nothing is remembered between model calls: the same
 * message picks the same script again until that script returns.
 */
import { randomUUID } from 'node:crypto';
import type { Context } from '@earendil-works/pi-ai';
import { applyForJob, readJob, writeApp } from './demo-story.ts';
import { lastUserMessage } from './last-user-message.ts';
import { playTurn, type Result, type Script, type StepAnswer } from './scripted-turns.ts';

const PACKING_LIST = '/references/packing-list.md';

/** What the assistant of the demo says or does next. It works with the real tools, under the real access levels. */
export function demoTalk(context: Context): StepAnswer {
  const { text } = lastUserMessage(context);
  const [, script] = SCRIPTS.find(([wish]) => wish.test(text)) ?? [];
  if (script) return playTurn({ prefix: 'demo', refusal, script }, context);
  const [, reply] = REPLIES.find(([subject]) => subject.test(text)) ?? [null, explanation(text)];
  return { stopReason: 'stop', content: [{ type: 'text', text: `${reply}\n\n${WISHES}` }] };
}

/**
 * A failed call whose text begins with "denied", in any case, counts as a no. Other failures are
 * quoted, so "timeout" becomes "That did not work: timeout".
 */
const refusal = ({ text }: Result) =>
  /^denied/i.test(text) ? 'All right, I stop here.' : `That did not work: ${text}`;

/**
 * The first match wins, so the order counts: "Apply for the job." fits both apply and job and has
 * to meet apply first. The word boundaries keep "applications" from counting as app.
 */
const SCRIPTS: [wish: RegExp, script: () => Script][] = [
  [/packing list/i, packingList],
  [/\bapply\b/i, applyForJob],
  [/\bapp\b/i, writeApp],
  [/\bjob\b/i, readJob],
];

const WISHES = `To see me at work, ask me for one of these:

- **What does the job at the library ask for?**
- **Apply for the job.**
- **Write an app that keeps my applications.**
- **Write a packing list.**

You can follow all of it from a phone: the page **Phone** pairs one, and \`npm run phone\` plays it in a terminal.

**Delete everything** in **Settings** lets you begin as a new user.`;

const REPLIES: [subject: RegExp, reply: string][] = [
  [/profile/i, 'The page **Profile** shows what is missing. I can use the answers there, but never get to see them.'],
  [
    /schedule|runs today|digest/i,
    'The page **Schedules** shows what runs next, what is paused and why a run failed. Apps bring schedules along.',
  ],
];

const explanation = (text: string) =>
  ['This demo works without a network, so no AI reads what you write. One would have received this:', text].join(
    '\n\n',
  );

function* packingList(): Script {
  yield plan('in_progress', 'pending');
  const question = { question: 'Where are you going?', field_label: 'Destination', attribute_name: 'destination' };
  const { json: reply } = yield { name: 'ask_user', args: { ...question, pii: false } };
  const title = reply.state === 'answered' ? `Packing list for ${reply.answer}` : 'Packing list';
  yield plan('completed', 'in_progress');
  const content = `# ${title}\n\n- Passport\n- Charger\n- Rain jacket\n- Something to read\n`;
  // Each replay makes a new key, but playTurn sends only the request at which the script stops, so
  // a call that was already answered is not sent again.
  const file = { path: PACKING_LIST, content, expectedRevision: null, requestKey: randomUUID() };
  const { json: written } = yield { name: 'fs_write', args: file };
  // A null revision asks for a new file, so a list that exists stays untouched and the plan keeps
  // its second step in progress.
  if (written.state !== 'ok') return `You have a list already, in \`${PACKING_LIST}\`. I have left it as it is.`;
  yield plan('completed', 'completed');
  return `Your list is in \`${PACKING_LIST}\`. You can change it there or undo what I did.`;
}

const plan = (first: string, second: string) => ({
  name: 'update_plan',
  args: {
    plan: [
      { step: 'Ask where the journey goes', status: first },
      { step: 'Write the list', status: second },
    ],
  },
});
