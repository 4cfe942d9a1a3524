/** What a typed character and a growing answer cost the page, in a long chat beside a new one. */
import { randomUUID } from 'node:crypto';
import { globSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { ChatStore } from '../../src/platform/chat/internal/chat-store.ts';
import type { Connection } from '../../src/platform/db/index.ts';
import { ask } from '../ask.ts';
import { startApp } from '../driver/index.ts';
import type { DrivenPage } from '../driver/page.ts';

const TURNS = 49;
const CALLS = 8;
const CHARACTERS = 40;
const MEASURED_MS = 4_000;
const TEXT = 'The roof is **new**, and its scaffold stands in the price of `May` while we wait for a word. '.repeat(60);

const userData = await mkdtemp(join(tmpdir(), 'zivra-thread-'));
const model = `--import=${join(import.meta.dirname, '../scripted-model.ts')}`;
const options = { mode: 'demo', userData, env: { NODE_OPTIONS: model, SCRIPTED_TOKENS_PER_SECOND: '100' } } as const;
try {
  // startChat has disposed its app by the time it returns, so fill writes to the database while no
  // program started here has it open.
  const conversationId = await startChat();
  fill(conversationId);
  await using app = await startApp(options);
  const ui = await app.view('http://localhost:');
  // With threadTicks the durations count the processor time of the thread, so the time it spends
  // waiting is left out.
  await ui.send('Performance.enable', { timeDomain: 'threadTicks' });
  const inNew = await measure(ui, 'new');
  const inLong = await measure(ui, conversationId);
  // The index joins each label to its place in the pair that measure returns: 0 for the character,
  // 1 for the word.
  for (const [index, name] of ['a typed character (limit 8 ms)', 'a streamed word (limit 4 ms)'].entries()) {
    const [own, floor] = [inLong[index]!, inNew[index]!];
    console.log(`${name}: ${own.toFixed(1)} ms, ${(own / floor).toFixed(2)} times a new chat's ${floor.toFixed(1)} ms`);
  }
} finally {
  await rm(userData, { recursive: true, force: true, maxRetries: 5 });
}

async function startChat(): Promise<string> {
  // The inner await matters: the answer is complete before the return disposes the app.
  await using app = await startApp(options);
  return (await ask(await app.view('http://localhost:'), null, ['say Hello'])).id;
}

function fill(conversationId: string): void {
  const [file = ''] = globSync('*/**/chat.db', { cwd: userData });
  const db = new Database(join(userData, file));
  const store = new ChatStore(db as unknown as Connection);
  const call = { tool: 'fs_read', state: 'done', input: '{}', output: TEXT.slice(0, 2_000) } as const;
  // The eight calls get their ids once and are stored with each of the 49 turns, which makes 392
  // calls. With the exchange from startChat the long chat has 50 exchanges.
  const calls = Array.from({ length: CALLS }, () => ({ ...call, callId: randomUUID() }));
  for (let time = 1; time <= TURNS; time++) {
    const turn = { conversationId, text: 'And the roof?', requestKey: randomUUID(), runId: randomUUID(), time };
    // addTurn creates the message of the assistant and gives its id, which finishMessage needs to
    // fill in the text and the calls.
    const { assistantMessageId: id } = store.addTurn(turn);
    store.finishMessage({ id, conversationId, text: TEXT, error: null, calls, time });
  }
  db.close();
}

/** In milliseconds of the page's processor time. */
async function measure(ui: DrivenPage, slot: string): Promise<[character: number, word: number]> {
  await ui.evaluate(`void location.replace('/chat/${slot}')`);
  // The evaluation above may return before the new page is there, so both the path and something
  // drawn are awaited.
  await ui.waitFor(`location.pathname === '/chat/${slot}' && document.querySelector('.welcome, .message')`);
  await ui.click('textarea');
  const start = await taskTime(ui);
  await ui.type('a'.repeat(CHARACTERS));
  // An average over all the keys: 200 ms for 40 characters is 5 ms each.
  const character = ((await taskTime(ui)) - start) / CHARACTERS;

  // Selects the typed letters, so that the insertion replaces them and the message begins with
  // "say".
  await ui.press('Control+A');
  await ui.send('Input.insertText', { text: `say ${TEXT}` });
  await ui.press('Enter');
  await ui.waitFor('document.querySelector(".answer-growing")', 60_000);
  const firstWord = await wordsOfAnswer(ui);
  const before = await taskTime(ui);
  await new Promise((resolve) => setTimeout(resolve, MEASURED_MS));
  // The time spent is divided by the words that arrived meanwhile: 300 ms for 100 words is 3 ms
  // each. The answer must still be growing at the second count, since wordsOfAnswer fails when no
  // element has that class.
  const word = ((await taskTime(ui)) - before) / ((await wordsOfAnswer(ui)) - firstWord);
  return [character, word];
}

/** Several come at once, so the page draws less often than the model writes. */
function wordsOfAnswer(ui: DrivenPage): Promise<number> {
  return ui.evaluate(`document.querySelector('.answer-growing').textContent.split(' ').length`);
}

async function taskTime(ui: DrivenPage): Promise<number> {
  const { metrics } = await ui.send('Performance.getMetrics');
  // TaskDuration is a running total in seconds, so callers subtract two readings.
  return 1_000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
}
