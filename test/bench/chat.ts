/*
 * Measures what a user waits for in a long chat: showing it, leaving it, typing in it and getting
 * an answer. A first start of the program makes the user data and one conversation, `fill` then
 * adds turns straight to the database file, and a second start is measured. The measurements share
 * one page and must keep their order, since each relies on the screen and the field the last one
 * left. Each wait is paired with a floor, the least the engine or a bare call needs for similar
 * work.
 */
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
import { timeOf, type Wait } from '../measure.ts';

const TURNS = 500;
const ROUNDS = 7;
const KEYS = 20;
const TEXT = 'The roof is **new**, and its scaffold stands in the price of `May` while we wait for a word. '.repeat(8);
/** Settles once the engine has drawn the page as it is now. */
const DRAWN = 'new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))';

export default async function* (): AsyncGenerator<Wait> {
  const userData = await mkdtemp(join(tmpdir(), 'zivra-bench-'));
  const model = `--import=${join(import.meta.dirname, '../scripted-model.ts')}`;
  const options = { mode: 'demo', userData, env: { NODE_OPTIONS: model } } as const;
  try {
    // `startChat` has closed its program by the time it returns, so the file is filled between two
    // runs and not under a running one.
    fill(userData, await startChat(options));
    await using app = await startApp(options);
    const ui = await app.view('http://localhost:');
    await ui.waitFor(`document.activeElement.ariaLabel === 'Message'`);
    yield* switchPages(ui);
    yield await typeKeys(ui);
    yield await getAnswers(ui);
  } finally {
    // Retries, since files of a program that has just ended may still be held for a moment.
    await rm(userData, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Between the chat and the settings. */
async function* switchPages(ui: DrivenPage): AsyncGenerator<Wait> {
  const floorName = 'the engine draws the same elements';
  const chat: Wait = { name: `a chat of ${2 * TURNS} messages shows`, times: [], floorName, floorTimes: [] };
  const settings: Wait = { name: 'another page of the window shows', times: [], floorName, floorTimes: [] };
  // Settings come first, so that a round ends in the long chat, where the keys and answers are
  // measured next.
  const visits = [
    { wait: settings, link: 'a[href="/settings"]', content: '.settings' },
    { wait: chat, link: '.chat-row[title="say Hello"]', content: '.thread .message' },
  ];
  for (let round = 0; round < ROUNDS; round++) {
    for (const { wait, link, content } of visits) {
      // Goes by way of an empty chat, untimed, so that the step measured is the thread appearing
      // and not the change from the settings.
      if (wait === chat) {
        await ui.click('a[href="/chat"]');
        await ui.click('.chat-main'); // which is empty
        await ui.waitFor(`document.querySelector('.welcome') && document.querySelector('${link}')`);
      }
      // Clicks and looks from within the page, frame by frame, so that the driver's polling adds
      // nothing to the time.
      wait.times.push(
        await timeOf(() =>
          ui.evaluate(`(async () => {
            document.querySelector('${link}').click();
            while (!document.querySelector('${content}')) await ${DRAWN};
            await ${DRAWN};
          })()`),
        ),
      );
      // Copies what has just been shown, so this must follow the wait above. The engine parses and
      // draws the same elements with none of the program's code to build them.
      wait.floorTimes.push(
        await timeOf(() =>
          ui.evaluate(`(async () => {
            const copy = document.createElement('div');
            copy.style = 'position: fixed; inset: 0; overflow: auto';
            copy.innerHTML = document.querySelector('main').outerHTML;
            document.body.append(copy);
            await ${DRAWN};
            copy.remove();
          })()`),
        ),
      );
    }
  }
  yield chat;
  yield settings;
}

async function typeKeys(ui: DrivenPage): Promise<Wait> {
  const wait: Wait = {
    name: 'a typed key shows in this chat',
    times: [],
    floorName: 'in a bare field',
    floorTimes: [],
  };
  await ui.evaluate(`void document.body.append(globalThis.bare = document.createElement('textarea'))`);
  // The message field comes last, so it still has the focus when the rounds are over.
  const fields = [
    { focus: `bare.focus()`, times: wait.floorTimes },
    { focus: `document.querySelector('[aria-label="Message"]').focus()`, times: wait.times },
  ];
  for (let key = 0; key < KEYS; key++) {
    for (const { focus, times } of fields) {
      await ui.evaluate(`void ${focus}`);
      times.push(
        await timeOf(async () => {
          await ui.press('a');
          await ui.evaluate(DRAWN);
        }),
      );
    }
  }
  await ui.evaluate('bare.remove()');
  // Selects the letters typed above, so that the first text `getAnswers` inserts replaces them.
  await ui.press('Control+A');
  return wait;
}

async function getAnswers(ui: DrivenPage): Promise<Wait> {
  const floorName = 'a bare call to main, drawn';
  const wait: Wait = { name: 'the first words of an answer show', times: [], floorName, floorTimes: [] };
  for (let round = 0; round < ROUNDS; round++) {
    // New in each round, so that an earlier answer can't be taken for this one.
    const text = randomUUID();
    await ui.send('Input.insertText', { text: `say ${text}` });
    wait.times.push(
      await timeOf(async () => {
        await ui.press('Enter');
        // Looks at the last answer alone, as the user's own message contains the text too. While
        // there is no answer, the loop goes on.
        await ui.evaluate(`(async () => {
          while (![...document.querySelectorAll('.answer')].at(-1)?.innerText.includes('${text}')) await ${DRAWN};
        })()`);
      }),
    );
    wait.floorTimes.push(await timeOf(() => ui.evaluate(`platform.call('settings.get', {}).then(() => ${DRAWN})`)));
  }
  return wait;
}

async function startChat(options: Parameters<typeof startApp>[0]): Promise<string> {
  await using app = await startApp(options);
  return (await ask(await app.view('http://localhost:'), null, ['say Hello'])).id;
}

function fill(userData: string, conversationId: string): void {
  const [file = ''] = globSync('*/**/chat.db', { cwd: userData });
  const db = new Database(join(userData, file));
  const store = new ChatStore(db as unknown as Connection);
  // Starts at 1 because the conversation already has its first turn: 499 more make 500, or 1000
  // messages.
  for (let time = 1; time < TURNS; time++) {
    const turn = { conversationId, text: 'And the roof?', requestKey: randomUUID(), runId: randomUUID(), time };
    // Adding a turn also creates the assistant's message, which is then finished with the text.
    const { assistantMessageId: id } = store.addTurn(turn);
    store.finishMessage({ id, conversationId, text: TEXT, error: null, calls: [], time });
  }
  db.close();
}
