/** `npm run phone`: plays a phone in the terminal, for a program started by `npm run demo`. */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline/promises';
import type { PhoneEntryTypes } from '../../src/platform/ingress/remote/index.ts';
import { keyFingerprint } from '../../src/platform/ingress/remote/internal/secure-session/secure-session.ts';
import { Phone } from './phone.ts';
import { watch } from './watch.ts';

const terminal = createInterface(process.stdin, process.stdout);
const phone = new Phone();
const say = (...lines: string[]) => console.log(lines.join('\n'));

const pairingText = process.argv[2] ?? (await terminal.question('Paste the pairing text: '));
const fingerprint = keyFingerprint(Buffer.from(phone.publicKey, 'base64url'));
say('Approve this phone in the window that Zivra opened:', fingerprint.replace(/.{4}/g, '$& '));
const relayUrl = readFileSync('node_modules/.cache/zivra/relay-url', 'utf8').replace('http', 'ws');
const outcome = await phone.pair(pairingText, relayUrl);
if (outcome !== 'approved') end(`The phone was not paired: ${outcome}`);
await phone.open();
phone.ended().then((reason) => end(`The desktop is gone: ${reason}`));

let chat: string | null = null;
let areChatsListed = false;
let question: PhoneEntryTypes['interactions.pending']['result']['interactions'][number] | undefined;
await watch(phone, 'interactions.pending', {}, ({ interactions: [next] }) => {
  if (next && next.id !== question?.id) {
    say(next.title, next.summary, next.kind === 'approval' ? 'Allow it? (y/n)' : 'Your answer:');
  }
  question = next;
});
await watch(phone, 'conversations.watch', {}, ({ conversations }) => {
  if (!areChatsListed) say('Your chats:', ...conversations.map(({ title }) => `  ${title}`), 'Write a message:');
  areChatsListed = true;
});

for await (const line of terminal) {
  const requestKey = randomUUID();
  if (question) {
    const reply = question.kind === 'approval' ? { decision: line === 'y' ? 'approved' : 'denied' } : { answer: line };
    await call('interactions.resolve', { interactionId: question.id, requestKey, ...reply });
  } else {
    const sent = await call('chat.send', { conversationId: chat, text: line }, requestKey);
    if (!chat && sent) watchAnswers(String(sent.conversationId));
  }
}

async function call(name: string, args: Record<string, unknown>, requestKey?: string) {
  const result = await phone.request(name, args, { requestKey }).catch((error) => end(error.message));
  if (result.outcome === 'ok') return result.data;
  say(result.error.message ?? result.error.code);
  return null;
}

function watchAnswers(conversationId: string): void {
  chat = conversationId;
  let last = '';
  void watch(phone, 'conversations.get', { conversationId }, ({ state, messages }) => {
    const answer = messages.at(-1);
    const isOver = state === 'idle' || state === 'error';
    if (!isOver || answer?.role !== 'assistant' || answer.id === last) return;
    last = answer.id;
    say(answer.error ?? answer.text);
  });
}

function end(text: string): never {
  say(text);
  process.exit();
}
