import { randomUUID } from 'node:crypto';
import type { Context } from '@earendil-works/pi-ai';
import { lastUserMessage } from './last-user-message.ts';
import { playTurn, type Script, type StepAnswer } from './scripted-turns.ts';

const PACKING_LIST = '/references/packing-list.md';

/** What the assistant of the demo says or does next. It works with the real tools, under the real access levels. */
export function demoTalk(context: Context): StepAnswer {
  const { text } = lastUserMessage(context);
  if (/packing list/i.test(text)) {
    return playTurn(
      { prefix: 'demo', refusal: () => 'All right, I have written nothing.', script: packingList },
      context,
    );
  }
  const [, reply] = REPLIES.find(([subject]) => subject.test(text)) ?? [null, explanation(text)];
  return { stopReason: 'stop', content: [{ type: 'text', text: reply }] };
}

const REPLIES: [subject: RegExp, reply: string][] = [
  [/profile/i, 'Nothing is missing: the made-up profile of this demo is complete.'],
  [
    /schedule|runs today|digest/i,
    'The page **Schedules** shows what runs next, what is paused and why a run failed. Once an app has scripts, you can let me manage its schedules on the page **Access**.',
  ],
];

const explanation = (text: string) =>
  [
    'This demo works without a network, so no AI reads what you write. One would have received this:',
    text,
    'To see me at work, ask me to **write a packing list**.',
  ].join('\n\n');

function* packingList(): Script {
  yield plan('in_progress', 'pending');
  const question = { question: 'Where are you going?', field_label: 'Destination', attribute_name: 'destination' };
  const { json: reply } = yield { name: 'ask_user', args: { ...question, pii: false } };
  const title = reply.state === 'answered' ? `Packing list for ${reply.answer}` : 'Packing list';
  yield plan('completed', 'in_progress');
  const content = `# ${title}\n\n- Passport\n- Charger\n- Rain jacket\n- Something to read\n`;
  const file = { path: PACKING_LIST, content, expectedRevision: null, requestKey: randomUUID() };
  const { json: written } = yield { name: 'fs_write', args: file };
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
