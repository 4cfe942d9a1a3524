/** `npm run phone`: plays a phone in the terminal, for a program started by `npm run demo`. */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline/promises';
import type { PhoneEntryTypes } from '../../src/platform/ingress/remote/index.ts';
import { keyFingerprint } from '../../src/platform/ingress/remote/internal/secure-session/secure-session.ts';
import { Phone } from './phone.ts';
import { TerminalPage } from './terminal-page.ts';
import { watch } from './watch.ts';

const terminal = createInterface(process.stdin, process.stdout);
const phone = new Phone();
const say = (...lines: string[]) => console.log(lines.join('\n'));

const pairingText = process.argv[2] ?? (await terminal.question('Paste the pairing text: '));
const fingerprint = keyFingerprint(Buffer.from(phone.publicKey, 'base64url'));
// Puts a space after every four characters, so 'abcdefgh' is shown as 'abcd efgh '.
say('Approve this phone in the window that Zivra opened:', fingerprint.replace(/.{4}/g, '$& '));
const relayUrl = readFileSync('node_modules/.cache/zivra/relay-url', 'utf8').replace('http', 'ws');
const outcome = await phone.pair(pairingText, relayUrl);
if (outcome !== 'approved') end(`The phone was not paired: ${outcome}`);
await phone.open();
// Not awaited, so that it can end the program at any later moment, also while a line is being
// typed.
phone.ended().then((reason) => end(`The desktop is gone: ${reason}`));

/**
 * Has to be known before `followChat` runs, which reads it.
 */
const chat = await mainChat();
await followChat();
const page = new TerminalPage(phone, chat, say);
let question: PhoneEntryTypes['interactions.pending']['result']['interactions'][number] | undefined;
/**
 * The id of the request last answered here. When that one disappears it is no surprise, and the
 * next line is not thrown away.
 */
let answered: string | undefined;
let isOver = false;
await watch(phone, 'interactions.pending', {}, ({ interactions: [next] }) => {
  if (question && next?.id !== question.id && answered !== question.id) {
    isOver = true; // what is being typed is meant for it, and may be private
    say('This request is over. Press Enter to go on.');
  }
  if (next && next.id !== question?.id) {
    say(next.title, next.summary, next.kind === 'approval' ? 'Allow it? (y/n)' : 'Your answer:');
  }
  question = next;
});
say('This phone follows the chat Main. Write a message, or /take to use its page yourself:');

for await (const line of terminal) {
  if (isOver) {
    isOver = false;
    continue;
  }
  // One key for each line, used by whichever request the line leads to.
  const requestKey = randomUUID();
  // The page comes first: while it is taken, even a line typed below a question goes to the page.
  if (await page.takes(line)) continue;
  if (question) {
    // Set before the request, as the watch may report that the question is gone before the answer
    // to the request arrives.
    answered = question.id;
    // Only a lone 'y' approves. An empty line, 'Y' or 'yes' denies.
    const reply = question.kind === 'approval' ? { decision: line === 'y' ? 'approved' : 'denied' } : { answer: line };
    await call('interactions.resolve', { interactionId: question.id, requestKey, ...reply });
  } else if (line.trim()) {
    await call('chat.send', { conversationId: chat, text: line }, requestKey);
  }
}

async function call(name: string, args: Record<string, unknown>, requestKey?: string) {
  // A request that fails altogether ends the program, while one that is answered with a refusal is
  // only told.
  const result = await phone.request(name, args, { requestKey }).catch((error) => end(error.message));
  if (result.outcome !== 'ok') say(result.error.message ?? result.error.code);
}

function mainChat(): Promise<string> {
  return new Promise((resolve) => {
    void watch(phone, 'conversations.watch', {}, ({ mainId }) => resolve(mainId!));
  });
}

/** Tells what is written and done there from now on, wherever it is asked for. */
async function followChat(): Promise<void> {
  const told = new Set<string>();
  // False during the first snapshot, whose messages are marked as told without being shown.
  let isNew = false;
  await watch(phone, 'conversations.get', { conversationId: chat }, ({ state, messages }) => {
    const tell = (id: string, text: string) => {
      if (isNew && text && !told.has(id)) say(text);
      told.add(id);
    };
    for (const { id, role, text, tools, error } of messages) {
      if (role === 'user') tell(id, `> ${text}`);
      for (const tool of tools) if (tool.state === 'done') tell(id + tool.id, `  ${tool.service}: ${tool.summary}`);
      // An id is told once, so an assistant's text has to wait until it is complete: when another
      // message follows it, or the chat is idle or has failed. Told earlier, 'Hel' would never
      // become 'Hello'.
      const isWritten = id !== messages.at(-1)?.id || state === 'idle' || state === 'error';
      if (role === 'assistant' && isWritten) tell(id, error ?? text);
    }
    isNew = true;
  });
}

function end(text: string): never {
  say(text);
  process.exit();
}
