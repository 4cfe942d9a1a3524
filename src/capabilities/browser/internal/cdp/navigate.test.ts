/*
 * Runs one navigation against an in-memory shell and ends it in each way that the table names. A
 * row says whether the engine answers commands and what happens then. The test starts the
 * navigation, waits for its start where there can be one, brings about the end, and checks both
 * the error and whether loading was stopped. The last test covers an address that brings a file,
 * where the promise resolves without a start.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { navigate } from './navigate.ts';
import { acquireDebugger } from './transport.ts';

const endings: {
  name: string;
  /**
   * With `silent` the promise for `Page.navigate` stays pending, so `onStarted` is never called.
   */
  commands: 'answered' | 'silent';
  end: 'late' | 'page crashed' | 'tab closed' | 'bridge closed';
  /**
   * The source of a regular expression without anchors, so a part of the message is enough.
   */
  error: string;
}[] = [
  { name: 'a page that never stops loading', commands: 'answered', end: 'late', error: 'timed out after 30000ms' },
  { name: 'a server that never answers', commands: 'silent', end: 'late', error: 'timed out after 30000ms' },
  {
    name: 'a page that crashes',
    commands: 'answered',
    end: 'page crashed',
    error: 'page.example failed: the page crashed',
  },
  { name: 'a tab that is closed', commands: 'answered', end: 'tab closed', error: 'detached: target closed' },
  { name: 'its bridge', commands: 'answered', end: 'bridge closed', error: 'detached: released' },
];

for (const { name, commands, end, error } of endings) {
  test(`a navigation ends with ${name}`, async (t) => {
    // Must come before `navigate` sets its limit, or the tick below would not reach that timer.
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const shell = createMemoryShell();
    const page = shell.createHiddenPage();
    shell.answers.command = () => (commands === 'answered' ? { loaderId: 'loader' } : new Promise(() => {}));
    const transport = await acquireDebugger(page);
    const { promise: started, resolve: onStarted } = Promise.withResolvers<void>();

    const closing = new AbortController();
    const options = { onStarted, init: null, closed: closing.signal };
    // The expectation is attached before anything ends the navigation, so the rejection never goes
    // unhandled. The capital letters of the scheme must pass the check for http.
    const ended = assert.rejects(navigate(transport, 'HTTPS://page.example/secret', options), new RegExp(error));
    // A crash counts only after the start, so it must not be emitted earlier. A silent engine
    // never starts, and waiting here would hang.
    if (commands === 'answered') await started;
    if (end === 'late') t.mock.timers.tick(30_000);
    if (end === 'page crashed') {
      shell.page(page).debugger.events.emit('message', { method: 'Inspector.targetCrashed', params: {} });
    }
    if (end === 'tab closed') page.close();
    if (end === 'bridge closed') closing.abort();
    await ended;
    // The engine answers nothing else while it waits for a server.
    const isStopped = shell.page(page).debugger.commands.some(({ method }) => method === 'Page.stopLoading');
    // The limit sends `Page.stopLoading` only while the navigation has not started, which leaves
    // the one silent row.
    assert.equal(isStopped, commands === 'silent');
  });
}

test('an address that brings a file leaves the page as it is', async () => {
  const shell = createMemoryShell();
  // The answer carries an error too, so `isDownload` has to be looked at first for this to
  // resolve.
  shell.answers.command = () => ({ errorText: 'net::ERR_ABORTED', loaderId: 'loader', isDownload: true });
  const transport = await acquireDebugger(shell.createHiddenPage());
  const onStarted = () => assert.fail();
  await navigate(transport, 'https://page.example/file', {
    onStarted,
    init: null,
    closed: new AbortController().signal,
  });
});
