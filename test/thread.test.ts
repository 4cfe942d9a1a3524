/*
 * Drives the chat thread of one demo app through scrolling, tool calls, questions, drafts, sources
 * and the removal of chats. A scripted model, loaded through NODE_OPTIONS, makes the calls that a
 * message spells out, so each test decides what the agent does. App and page are shared and the
 * tests run in order: later ones build on the chats and answers that earlier ones left, and a run
 * still going or a draft left behind would upset them. Most checks are expressions evaluated in
 * the page, repeated by waitFor until they hold.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { accessibilityProblems } from './driver/accessibility.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

const ANSWER_LIMIT_MS = 40_000;
/**
 * 14 characters 400 times make 5,600 without a line break: one paragraph that is higher than the
 * window, which the tests on scrolling need.
 */
const LONG = 'a long answer '.repeat(400);
/**
 * Pixels between the lower edge of what is visible and the end of the thread. With a content of
 * 1000, a scroll position of 600 and a height of 400 it gives 0: the reader is at the end.
 * Rounded, because scroll positions can be fractions.
 */
const ROOM_LEFT = `(({ scrollHeight, scrollTop, clientHeight }) => Math.round(scrollHeight - scrollTop - clientHeight))(document.querySelector('.thread'))`;

let app: App;
let ui: DrivenPage;

before(async () => {
  const env = { NODE_OPTIONS: `--import=${join(import.meta.dirname, 'scripted-model.ts')}` };
  app = await startApp({ mode: 'demo', env });
  ui = await app.view('http://localhost:');
});
after(() => app.stop());

/** The message names the calls that the model makes. */
async function send(...calls: string[]): Promise<void> {
  await ui.waitFor(`document.querySelector('[aria-label="Send message"]')`); // the last run has ended
  await ui.click('textarea');
  // Inserted in one piece, because the calls are parted by line breaks and a pressed Enter would
  // send the message after the first of them.
  await ui.send('Input.insertText', { text: calls.join('\n') });
  await ui.press('Enter');
}

const MESSAGE_HAS_FOCUS = `document.activeElement.ariaLabel === 'Message'`;

/**
 * Without options the request offers a text field, with options it offers radio buttons beside
 * one.
 */
const question = (options: string[] = []) =>
  `ask_user ${JSON.stringify({ question: 'Which roof?', field_label: '', attribute_name: '', pii: false, options })}`;

/** As the phone could do it. */
const answerElsewhere = (answer: string) =>
  ui.evaluate(`new Promise((resolve) => {
    const stop = platform.watch('interactions.pending', {}, ({ interactions: [first] }) => {
      if (!first) return;
      const reply = { interactionId: first.id, requestKey: crypto.randomUUID(), answer: ${JSON.stringify(answer)} };
      resolve(platform.call('interactions.resolve', reply).then(stop));
    }, () => {});
  })`);

// Three rounds: at the end the thread follows what grows, scrolled up to 40 it stays there, and
// the reader's own message brings it back to the end from there.
test('the thread follows an answer while the reader is at its end, and after the own message', async () => {
  await send(question());
  await ui.waitFor('document.querySelector(".request")', ANSWER_LIMIT_MS);
  await answerElsewhere(LONG);
  await ui.waitFor('document.querySelector(".answer")', ANSWER_LIMIT_MS);
  // A thread too short to scroll also has no room left, so a scroll position above 0 proves that
  // it really followed.
  await ui.waitFor(`${ROOM_LEFT} === 0 && document.querySelector('.thread').scrollTop > 0`);
  // A click on the text that grows in the same moment.
  await ui.evaluate(`document.querySelector('.answer').click();
    globalThis.more = document.querySelector('.thread > div').appendChild(document.createElement('p'));
    more.style.height = '300px'`);
  // The inner callback runs one frame after the outer one, so a frame has been drawn and the
  // handlers of scroll and resize have had their turn before the position is read.
  await ui.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
  await ui.waitFor(`${ROOM_LEFT} === 0`);
  await ui.evaluate('more.remove()');
  // A window that changes moves the thread a little by itself.
  await ui.evaluate(`(({ style }) => {
    style.maxWidth = '300px';
    document.querySelector('.thread').scrollTop -= 1;
  })(document.querySelector('.thread'))`);
  await ui.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
  // The step back by one pixel must not count as the reader leaving the end, or the thread would
  // stop following here.
  await ui.waitFor(`${ROOM_LEFT} === 0`);
  await ui.evaluate(`document.querySelector('.thread').style.maxWidth = ''`);

  await send(question());
  await ui.waitFor(`document.querySelector('.request') && ${ROOM_LEFT} === 0`, ANSWER_LIMIT_MS);
  await ui.evaluate(`void document.querySelector('.thread').scrollTo(0, 40)`);
  // Far enough from the end that the thread cannot take the reader for one who still follows.
  await ui.waitFor(`${ROOM_LEFT} > 100`);
  await answerElsewhere(LONG);
  await ui.waitFor('document.querySelectorAll(".answer").length === 2', ANSWER_LIMIT_MS);
  await ui.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
  // This checks that nothing moved, so it needs the two frames before it: read at once, the
  // position would still be 40 even if the thread were about to jump.
  assert.equal(await ui.evaluate(`document.querySelector('.thread').scrollTop`), 40);

  await send(question());
  await ui.waitFor(`document.querySelector('.request') && ${ROOM_LEFT} === 0`, ANSWER_LIMIT_MS);
  await answerElsewhere('none');
  // The third answer ends the run, and the next test starts from a thread that rests at its end.
  await ui.waitFor('document.querySelectorAll(".answer").length === 3', ANSWER_LIMIT_MS);
});

test('what the reader looks at keeps its place when a tool call opens and when the lines change', async () => {
  // Compares the height of a mark in the window before and after an act. The mark is an expression
  // for anything with a bounding rectangle, here an element or a text range.
  const isStill = async (act: () => Promise<unknown>, mark: string) => {
    const top = `Math.round((${mark}).getBoundingClientRect().y)`;
    const before = await ui.evaluate(top);
    await act();
    await ui.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
    assert.equal(await ui.evaluate(top), before);
  };
  await ui.waitFor(`${ROOM_LEFT} === 0`);
  const open = async () => {
    await ui.click('.message:last-child .tool > summary');
    // More than 24 pixels of new room show that the opened body went below the end. A thread that
    // followed it there would have pushed the summary up.
    await ui.waitFor(`document.querySelector('.message:last-child .tool-body') && ${ROOM_LEFT} > 24`);
  };
  await isStill(open, `document.querySelector('.message:last-child .tool > summary')`);

  // In the middle of a paragraph that is longer than the window.
  await ui.evaluate(`document.querySelector('.answer p').scrollIntoView({ block: 'center' })`);
  // Finds the text 24 pixels below the upper edge of the thread, in the middle of its width, and
  // holds it in a range. A range goes along with its text when the lines break anew, while the top
  // of the paragraph would not tell whether these words had moved.
  await ui.evaluate(`new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))).then(() => {
    const { x, y, width } = document.querySelector('.thread').getBoundingClientRect();
    const { offsetNode, offset } = document.caretPositionFromPoint(x + width / 2, y + 24);
    globalThis.word = document.createRange();
    word.setStart(offsetNode, offset);
  })`);
  const narrow = () => ui.evaluate(`void (document.querySelector('.thread').style.maxWidth = '300px')`);
  // At 300 pixels the text above the word needs more lines, so without a correction of the scroll
  // position the word would sink.
  await isStill(narrow, 'word');
  await ui.evaluate(`document.querySelector('.thread').style.maxWidth = ''`);
});

test('a tool call that the reader has opened stays open while more come, and when all are done', async () => {
  await send(question(), question(), question(), question());
  // The next question comes only after the last one is answered. Waiting for the count as well as
  // the request keeps an answer from going to a request that is still on show from the round
  // before.
  for (const count of [1, 2, 3, 4]) {
    await ui.waitFor(
      `document.querySelectorAll('.message:last-child .tool').length === ${count} && document.querySelector('.request')`,
      ANSWER_LIMIT_MS,
    );
    // Opened only once, while the call still waits for its answer. The three calls that follow and
    // the end of the run must all leave it open.
    if (count === 1) await ui.click('.message:last-child .tool > summary');
    await answerElsewhere(String(count));
  }
  await ui.waitFor(`document.querySelector('.message:last-child .answer')`, ANSWER_LIMIT_MS);
  await ui.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
  // Both levels count: the group around the calls and the call in it. If the group were closed,
  // the open call would be out of sight.
  assert.ok(await ui.evaluate(`document.querySelector('.message:last-child .tools[open] .tool[open]') !== null`));
});

test('what is written stays with its chat behind other chats and other pages', async () => {
  // Without a composer the value is undefined and the wait goes on. The text stands between single
  // quotes in the script, so it must not contain any.
  const isWritten = (text: string) => ui.waitFor(`document.querySelector('.composer textarea')?.value === '${text}'`);
  await ui.click('.composer textarea');
  await ui.type('main');
  await ui.click('button', 'New chat');
  await isWritten('');
  await ui.type('new');
  await ui.click('.rail a', 'Settings');
  await ui.waitFor(`!document.querySelector('.composer')`);
  await ui.click('.rail a', 'Chat');
  await isWritten('new');
  // Typed without a click first, so the return to the chat must have put the focus into the
  // message and the caret at its end. With the caret at the start the result would be "ernew".
  await ui.type('er'); // where the user stopped
  await isWritten('newer');
  await ui.press('Control+A');
  await ui.press('Delete');
  await ui.click('.chat-main');
  await isWritten('main');
  // Both drafts are emptied, since send() inserts its text into whatever the message already
  // holds.
  await ui.press('Control+A');
  await ui.press('Delete');
});

test('the agent asks in the thread, and the keyboard answers', async () => {
  await ui.click('button', 'New chat');
  await ui.waitFor('document.querySelector(".welcome")');
  const write = (path: string) =>
    `fs_write ${JSON.stringify({ path, content: 'Hello', expectedRevision: null, requestKey: crypto.randomUUID() })}`;
  await send(write('/references/one.md'), write('/references/two.md'), question(['Tiles', 'Slate']));

  const states = () => ui.evaluate(`[...document.querySelectorAll('.tool [role="img"]')].map((it) => it.ariaLabel)`);
  // Waits for the number of calls too, so that the key goes to the new request and not to the one
  // just answered. The name stands in double quotes because "Don't allow" has an apostrophe that
  // would end a single-quoted string.
  const press = async (name: string, calls: number) => {
    await ui.waitFor(`document.querySelectorAll('.tool').length === ${calls} && document.querySelector('.request')`);
    await ui.evaluate(
      `[...document.querySelectorAll('.request button')].find((it) => it.textContent === "${name}").focus()`,
    );
    await ui.press('Enter');
  };
  await press('Allow once', 1);
  await ui.waitFor(MESSAGE_HAS_FOCUS);
  await press("Don't allow", 2);
  await ui.waitFor('document.querySelector(".request [type=radio]")', ANSWER_LIMIT_MS);
  // The first write was allowed and the second refused, yet the run went on to the question, which
  // now waits.
  assert.deepEqual(await states(), ['Done', 'Failed', 'Needs your OK']);

  assert.ok(await ui.evaluate(`document.querySelector('.request [type=submit]').disabled`));
  await ui.click('.request .choice', 'Slate');
  await ui.press('Tab');
  await ui.type('d');
  // A typed answer takes the place of the chosen option, so the request never holds two answers at
  // once.
  assert.ok(await ui.evaluate(`!document.querySelector('.request :checked')`)); // no option any more
  await ui.click('.rail a', 'Settings'); // to look something up
  await ui.waitFor(`!document.querySelector('.request')`);
  await ui.click('.rail a', 'Chat');
  // The request was gone from the page meanwhile, so the typed text must have been kept outside
  // it.
  await ui.waitFor(`document.querySelector('.request-answer input')?.value === 'd'`);
  await ui.click('.request-answer input');
  await ui.press('Enter');
  await ui.waitFor(`document.querySelector('.answer')?.textContent.includes('d')`, ANSWER_LIMIT_MS);
  assert.deepEqual(await states(), ['Done', 'Failed', 'Done']);
  await ui.waitFor(MESSAGE_HAS_FOCUS);
});

// With "53" in the answer and "34" in the message, the first Enter sends nothing to the agent: it
// moves the message over, joined by a space, as "53 34". Only the second Enter, now in the answer,
// submits it.
test('a question takes the keyboard, and what was written in the message for it', async () => {
  const isAnswer = (text: string) =>
    ui.waitFor(
      `document.activeElement.matches('.request-answer input') && document.activeElement.value === '${text}'`,
      ANSWER_LIMIT_MS,
    );
  await send(question());
  await isAnswer('');
  await ui.type('53');
  await ui.click('.composer textarea');
  await ui.type('34');
  await ui.press('Enter');
  await isAnswer('53 34');
  assert.equal(await ui.evaluate(`document.querySelector('.composer textarea').value`), '');
  await ui.press('Enter');
  await ui.waitFor(
    `document.querySelector('.message:last-child .answer')?.textContent.includes('53 34')`,
    ANSWER_LIMIT_MS,
  );
});

test('a request tells what it is about, a long text in short until the user wants all of it', async () => {
  const path = '/references/long.md';
  // Nine lines are more than the request shows at first: the pattern wants the sixth to end in an
  // ellipsis, and the ninth appears only after the button has been pressed.
  const content = Array.from({ length: 9 }, (_, index) => `Line ${index + 1}`).join('\n');
  await send(`fs_write ${JSON.stringify({ path, content, expectedRevision: null, requestKey: crypto.randomUUID() })}`);
  const shown = () => ui.waitFor<string>('document.querySelector(".request")?.innerText', ANSWER_LIMIT_MS);
  assert.match(
    await shown(),
    /Writing a virtual file\s+Path\s+\/references\/long\.md\s+Content\s+Line 1\n[\s\S]+Line 6…/,
  );
  assert.deepEqual(await accessibilityProblems(ui), []);
  await ui.evaluate(`document.querySelector('.request [aria-expanded]').focus()`);
  await ui.press('Enter');
  await ui.waitFor(`document.querySelector('.request').innerText.includes('Line 9')`);
  await ui.click('.request button', "Don't allow");
  // The refusal also ends the run, so the next test finds the Send button.
  await ui.waitFor(`!document.querySelector('.request') && document.querySelector('[aria-label="Send message"]')`);
});

test('a double click on Send does not stop the answer, and one on Stop leaves the keyboard in the message', async () => {
  await ui.click('textarea');
  await ui.send('Input.insertText', { text: question() });
  await sleep(600); // a press right after the last answer would be taken for one on Stop
  await ui.click('button', 'Send message');
  // The 2 makes this the second press of a double click. Send has turned into Stop under the
  // pointer by then, and the request that still arrives proves that the run was not stopped.
  await ui.click('button', 'Stop', 2);
  await ui.waitFor('document.querySelector(".request")', ANSWER_LIMIT_MS);
  await ui.click('button', 'Stop');
  // Found by its class, because the button may be Stop or Send at this moment.
  await ui.click('.send', undefined, 2);
  await ui.waitFor(`!document.querySelector('.request, [aria-label="Stop"]') && ${MESSAGE_HAS_FOCUS}`, ANSWER_LIMIT_MS);
});

test('a press on Stop that comes just as the answer ends sends nothing, and a key on Send does', async () => {
  await send(question());
  await ui.waitFor('document.querySelector(".request")', ANSWER_LIMIT_MS);
  await ui.click('textarea');
  await ui.type('say half');
  // The observer runs right after the change that brings the Send button back, earlier than a real
  // click could be timed. It disconnects before it clicks, as the click may change the composer
  // and call it again. A detail of 1 marks a press of the mouse, while a click made by a key has
  // 0.
  await ui.evaluate(`void new MutationObserver((_, changes) => {
    const button = document.querySelector('[aria-label="Send message"]');
    if (!button) return;
    changes.disconnect();
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
    button.focus();
    globalThis.isPressed = true;
  }).observe(document.querySelector('.composer'), { subtree: true, childList: true, attributes: true })`);
  await answerElsewhere('none');
  await ui.waitFor('globalThis.isPressed', ANSWER_LIMIT_MS);
  await ui.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
  // Still Send and still enabled: the text was not sent, or the button would be Stop or have
  // nothing to send.
  assert.ok(await ui.evaluate(`document.activeElement.matches('[aria-label="Send message"]:enabled')`));
  await ui.press('Enter');
  await ui.waitFor(`document.querySelector('.message:last-child .answer')?.textContent === 'half'`, ANSWER_LIMIT_MS);
});

// The file goes through three contents: "one" before it is opened, "two" from the chat, which the
// open pane shows by itself, and "three" from elsewhere, which shows once its tab is clicked.
test('an open file shows what the chat has written there, and what anybody has once it is opened again', async () => {
  const write = (content: string, expectedRevision: string | null) => {
    return { path: '/references/open.md', content, expectedRevision, requestKey: crypto.randomUUID() };
  };
  const writeElsewhere = (content: string, revision: string | null = null) =>
    ui.evaluate<string>(`cap.app('chat').call('fs.write', ${JSON.stringify(write(content, revision))})
      .then(({ result }) => result.entry.revision)`);
  const shows = (text: string) =>
    ui.waitFor(`document.querySelector('.pane pre')?.textContent === '${text}'`, ANSWER_LIMIT_MS);
  const revision = await writeElsewhere('one');
  await ui.click('.pane [role="tab"]', 'Tasks');
  await ui.click('button', 'New tab');
  await ui.click('.pane [role="menuitem"]', 'File');
  await ui.click('.pane input');
  await ui.type('/references/open.md');
  await ui.click('.pane button', 'Open file');
  await shows('one');
  await send(`fs_write ${JSON.stringify(write('two', revision))}`);
  await ui.click('.request button', 'Allow once');
  await shows('two');
  // The write by the chat has given the file a new revision, so the one returned for "one" no
  // longer fits and the next write needs a fresh one.
  const { entry } = await ui.evaluate<{ entry: { revision: string } }>(
    `cap.app('chat').call('fs.read', { path: '/references/open.md' }).then(({ result }) => result)`,
  );
  await writeElsewhere('three', entry.revision);
  await ui.click('.pane [role="tab"]', 'open.md');
  await shows('three');
});

test('a source is shown while it loads, and leaves the user alone who has gone on since', async () => {
  let finish = () => {};
  let isSlow = false;
  const site = createServer((_request, response) => {
    // Each request puts its own response behind finish, so calling it later ends the latest one.
    // While isSlow is set, nothing else does.
    finish = () => response.setHeader('content-type', 'text/html').end('<title>Source</title><p>Text</p>');
    if (!isSlow) finish();
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const showsTasks = (is: boolean) =>
    ui.waitFor(`(document.querySelector('.pane [aria-selected="true"]')?.title === 'Tasks') === ${is}`);
  try {
    await send(`browser_inspect ${JSON.stringify({ url })}`);
    await ui.click('.pane [role="tab"]', 'Tasks');
    await ui.waitFor(`document.querySelector('.source')`, ANSWER_LIMIT_MS);
    isSlow = true;
    // Listens before the click, since a request that came in earlier than the listener would be
    // missed and the wait would never end.
    const asked = once(site, 'request');
    await ui.click('.source');
    await showsTasks(false);
    await ui.click('.pane [role="tab"]', 'Tasks');
    await ui.waitFor(`document.querySelector('.source')`);
    // From here on finish belongs to the held response. Called earlier, it would end one that was
    // answered long ago, and the page would load for ever.
    await asked;
    isSlow = false;
    finish();
    await ui.waitFor(
      `document.querySelector('.pane [role="tab"][title="Source"][aria-busy="false"]')`,
      ANSWER_LIMIT_MS,
    );
    await ui.evaluate(`platform.call('settings.get', {})`); // by now, the click has had all its effect
    await showsTasks(true);
    await ui.click('.source'); // the page is open already
    await showsTasks(false);
  } finally {
    // A server that still listens would keep the test process from ending.
    site.close();
  }
});

test('a chat is removed after a question, and its page gives way to the main chat', async () => {
  await ui.click('.chat-item:has([aria-current]) .remove');
  await ui.waitFor(`document.querySelector('.chat-asked [aria-current]')`);
  // The focus starts on the choice that removes nothing. Escape leads it back to the remove
  // button, which is why a bare Enter opens the question again below.
  await ui.waitFor('document.activeElement.textContent === "Keep chat"');
  await ui.press('Escape');
  await ui.waitFor(
    '!document.querySelector(".remove-chat, .chat-asked") && document.activeElement.className === "remove"',
  );
  await ui.press('Enter');
  await ui.click('.remove-chat button', 'Remove');
  await ui.waitFor('document.querySelector("h1")?.textContent === "Main"');
  // The list must be empty here, because the next test takes the first entry it finds for its own
  // chat.
  await ui.waitFor('!document.querySelector(".chat-item")');
});

test('what is written during the first send stays, and removing a chat beside the open one leads the keyboard back to the message', async () => {
  await ui.click('button', 'New chat');
  await ui.waitFor(`document.querySelector(".welcome") && ${MESSAGE_HAS_FOCUS}`);
  await ui.click('button', 'New chat', 2); // of a double click
  assert.ok(await ui.evaluate(MESSAGE_HAS_FOCUS));
  await send('say Hello');
  // Typed without waiting for the send, so the change from a new chat to a conversation must carry
  // over the text and the focus.
  await ui.type('And then'); // the new chat becomes a conversation meanwhile
  await ui.waitFor('document.querySelector(".chat-item [aria-current]")', ANSWER_LIMIT_MS);
  await ui.waitFor(`document.querySelector('[aria-label="Send message"]') && document.querySelector('.answer')`);
  // Whoever types on before the message is sent keeps all of the text.
  assert.match(await ui.evaluate(`document.querySelector('textarea').value`), /And then$/);
  await ui.click('.chat-main');
  await ui.waitFor('document.querySelector("h1")?.textContent === "Main"');
  await ui.click('.chat-item .remove');
  await ui.waitFor('document.activeElement.textContent === "Keep chat"');
  await ui.press('Tab');
  await ui.press('Enter');
  // The remove button that opened the question has gone with its chat, so the focus needs another
  // place.
  await ui.waitFor(`!document.querySelector('.chat-item, .remove-chat') && ${MESSAGE_HAS_FOCUS}`);
});
