/*
 * Follows the cards that tool calls leave in a chat, in one demo app and one conversation.
 * Messages go in through the platform call and not the composer, and the id returned by the first
 * keeps the later ones in the same chat. Each part builds on the one before: the note that the
 * agent creates is opened in a pane, and undoing it must show both on its card and in that pane.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';

const ANSWER_LIMIT_MS = 60_000; // the agent reads the page first

test('the user follows a citation to its quote, undoes what the agent wrote and is led to the pairing of a phone', async () => {
  await using app = await startApp({ mode: 'demo' });
  const ui = await app.view('http://localhost:');
  // A null id starts a new conversation. The call resolves to the id of the conversation, which
  // the caller needs to open its page and to go on in it.
  const ask = (text: string, conversationId: string | null) => {
    const message = { conversationId, text, model: null, requestKey: randomUUID() };
    return ui.evaluate<string>(
      `platform.call('chat.send', ${JSON.stringify(message)}).then(({ result }) => result.conversationId)`,
    );
  };
  const chat = await ask('Cite the recorded chair price.', null);
  await ui.evaluate(`void location.replace('/chat/${chat}')`);
  await ui.waitFor('document.querySelector(".citation")', ANSWER_LIMIT_MS);
  await ui.click('.citation', '$149.99');
  await ui.waitFor(`document.querySelector('[role="tab"][aria-selected="true"]')?.title === 'Recorded chair price'`);
  const addresses = (await app.views()).map((view) => view.url);
  // The address ends in a text fragment, with the dollar sign of $149.99 encoded as %24, so the
  // page opens at the quote itself.
  const quote = '/fixtures/chat-citation.html#:~:text=%24149.99';
  assert.ok(
    addresses.some((url) => url.endsWith(quote)),
    addresses.join(),
  );

  await ask('Create the chat shell note.', chat);
  await ui.waitFor(`document.querySelector('.request')`); // it moves the row
  await ui.click('.message:last-child .tool summary');
  await ui.click('button', 'Open in workspace');
  await ui.waitFor(`document.querySelector('.pane').innerText.includes('This tool needs your answer.')`);
  await ui.click('button', 'Allow once');
  await ui.waitFor(`document.querySelector('.pane .tool-card')?.innerText.includes('Created by Chat')`);
  // Matches only when the last message has an answer, so it is null while the agent still works.
  // Hence the optional chaining where a new answer is awaited.
  const card = `document.querySelector('.message:last-child:has(.answer) .tool-card')`;
  assert.match(
    await ui.waitFor(`${card}?.innerText`),
    /\/apps\/chat-shell-note\.md\s+Created file\s+\+ Created by Chat/,
  );

  await ui.click('button', 'New tab');
  await ui.click('[role="menuitem"]', 'File');
  await ui.click('.pane .list button', 'apps');
  await ui.click('.pane .list [title="chat-shell-note.md"]');
  await ui.waitFor(`document.querySelector('.pane pre')?.innerText === 'Created by Chat'`);
  // The change names the policy version it expects, so the present one is read anew each time from
  // the first event of the watch.
  const setFileAccess = (level: 'off' | 'ask') =>
    ui.evaluate(`(async () => {
      const { policyVersion } = await new Promise((resolve) => platform.watch('access.state', {}, resolve, resolve));
      const resource = { appId: 'chat', connectionId: 'fs:mount:apps', level: '${level}' };
      const request = { ...resource, expectedVersion: policyVersion, requestKey: crypto.randomUUID() };
      return platform.call('access.setLevel', request);
    })()`);
  // With access off the undo must fail and say so, and the button must stay usable, as the second
  // try is made on the same card.
  await setFileAccess('off');
  await ui.click('.tool-card button', 'Undo change');
  await ui.waitFor(`${card}.innerText.includes('Could not undo this change.')`);
  await setFileAccess('ask'); // the click is the answer
  await ui.click('.tool-card button', 'Undo change');
  await ui.waitFor(`${card}.innerText.includes('The created file was removed.')`);
  // The change can be undone only once.
  assert.ok(await ui.evaluate(`${card}.querySelector('button').disabled`));
  await ui.waitFor(`document.querySelector('.pane').innerText.includes('Could not read this file.')`); // it is gone
  assert.equal(await ui.evaluate(`document.querySelector('.pane pre')`), null);

  // Written directly and not by the agent, so that the next message has a file to send.
  const file = { path: '/apps/phone-file.md', content: 'hello', expectedRevision: null, requestKey: randomUUID() };
  await ui.evaluate(`cap.app('chat').call('fs.write', ${JSON.stringify(file)})`);
  await ask('Send the phone file.', chat);
  await ui.click('button', 'Allow once');
  await ui.click('.message:last-child:has(.answer) summary', 'Phone · Checked the file delivery request');
  await ui.waitFor(`${card}?.innerText.includes('The phone is not paired with this computer.')`);
  await ui.click('.tool-card a', 'Pair a phone');
  await ui.waitFor(`location.pathname === '/remote-access'`);
});
