/** How fast an answer reaches its reader in a long chat, and beside many chats, next to an empty chat on its own. */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

process.env.LOG_LEVEL ??= 'error'; // read when the files below are loaded
const { chatEntries } = await import('../../src/app/chat/chat-entries.ts');
const { installChat } = await import('../../src/app/chat/install-chat.ts');
const { CHAT_WITHOUT_TOOLS, openExecution } = await import('../../src/app/agents/testing-execution.ts');
const { answer, scriptedModel } = await import('../../src/capabilities/harness/testing.ts');
const { testRedactor } = await import('../../src/capabilities/profile/testing.ts');
const { ChatStore } = await import('../../src/platform/chat/internal/chat-store.ts');
const { DesktopDispatcher } = await import('../../src/platform/ingress/ipc/index.ts');

const WORDS = 2_000;
const TURNS = 49;
const CALLS = 15;
const CHATS = 100;
/** No page is done with a value sooner. */
const READ_MS = 2;
const TEXT = 'The roof is **new**, and its scaffold stands in the price of `May` while we wait for a word. '.repeat(60);

const model = scriptedModel({ tokenSize: { min: 2, max: 2 } });
const scenes = [
  { name: `a chat of ${TURNS} answers with ${CALLS} calls each`, turns: TURNS, others: 0, ratios: [] as number[] },
  { name: `an empty chat beside ${CHATS} others`, turns: 0, others: CHATS, ratios: [] as number[] },
];
const floors: number[] = [];
await wordsPerSecond(0, 0); // the first one also loads and compiles
for (let round = 0; round < 7; round++) {
  const floor = await wordsPerSecond(0, 0);
  floors.push(floor);
  for (const { turns, others, ratios } of scenes) ratios.push((await wordsPerSecond(turns, others)) / floor);
}
console.log(`an answer in an empty chat: ${median(floors).toFixed(0)} words a second`);
for (const { name, ratios } of scenes) console.log(`${name}: ${median(ratios).toFixed(2)} times that (at least 0.9)`);

/** Of an answer that comes as fast as main takes it. One reader follows the chat and the list of all chats. */
async function wordsPerSecond(turns: number, others: number): Promise<number> {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-bench-'));
  try {
    await using opened = await openExecution(userData, model, { redactor: testRedactor() });
    const { service: execution, databases, entries, access } = opened;
    const store = new ChatStore(databases.chat.get());
    const chat = installChat({ execution, db: databases.chat.get(), definition: CHAT_WITHOUT_TOOLS });
    const send = async (conversationId: string | null, text: string) => {
      model.answers(answer(text));
      const sent = await chat.send({ conversationId, text: 'And the roof?', requestKey: randomUUID() });
      while (chat.get(sent.conversationId, 1).state === 'running') await sleep(READ_MS);
      return sent.conversationId;
    };
    const conversationId = await send(null, 'Hello');
    fill(store, conversationId, turns);
    for (let time = 1; time <= others; time++) {
      const id = store.createConversation({ title: 'The roof', sessionId: randomUUID(), model: '', time });
      fill(store, id, 1);
    }

    entries.platform.register(chatEntries(chat));
    const dispatcher = new DesktopDispatcher({ ...entries, access, confirm: async () => false, warn: console.error });
    const watch = (name: string, args = {}) =>
      dispatcher.watch(1, { bridge: 'platform', name, id: name, args }, (event) => {
        JSON.stringify(event); // as it goes to a page
        if (!('sequence' in event)) throw new Error('the stream has ended');
        const { sequence = 0, generation = 0 } = event;
        setTimeout(() => dispatcher.acknowledge(1, name, sequence, generation), READ_MS);
      });
    for (const [name, args] of [['conversations.watch'], ['conversations.get', { conversationId }]] as const) {
      await watch(name, args);
      dispatcher.acknowledge(1, name, 1, 0);
    }
    const start = performance.now();
    await send(conversationId, 'A word. '.repeat(WORDS / 2));
    const seconds = (performance.now() - start) / 1_000;
    dispatcher.dispose();
    chat.close();
    return WORDS / seconds;
  } finally {
    rmSync(userData, { recursive: true });
  }
}

function fill(store: InstanceType<typeof ChatStore>, conversationId: string, turns: number): void {
  const call = { tool: 'fs_read', state: 'done', input: '{}', output: TEXT.slice(0, 2_000) } as const;
  const calls = Array.from({ length: CALLS }, () => ({ ...call, callId: randomUUID() }));
  for (let time = 1; time <= turns; time++) {
    const turn = { conversationId, text: 'And the roof?', requestKey: randomUUID(), runId: randomUUID(), time };
    const { assistantMessageId: id } = store.addTurn(turn);
    store.finishMessage({ id, conversationId, text: TEXT, error: null, calls, time });
  }
}

function median(paces: number[]): number {
  return paces.sort((a, b) => a - b)[Math.floor(paces.length / 2)]!;
}
