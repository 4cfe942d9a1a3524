/*
 * Drives web pages in a real window on a test display, presses keys as a user would, and checks
 * which boxes appear and what the pages get back. A small server answers each request with its own
 * path as the title, so a test can tell by `page.title` which document has arrived. A script that
 * opens a dialog stands still until it is answered, so the tests start it without waiting, deal
 * with the box, and await the result last. Display, shell, open views and the count of sent forms
 * are shared by the tests, and the views are closed after each.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, afterEach, before, test } from 'node:test';
import { selfSigned } from '../../../platform/network/testing.ts';
import { openTestDisplay, type TestDisplay } from '../testing/display.ts';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumView } from '../window/view.ts';

/**
 * Also ends the `before` hook early, which leaves `display` and `shell` undefined. The `after`
 * hook runs all the same, hence its optional calls.
 */
const skip = process.platform !== 'linux';

let display: TestDisplay;
let shell: TestPages;
const views: ChromiumView[] = [];
/** How often the form was sent. */
let orders = 0;

before(async () => {
  if (skip) return;
  display = await openTestDisplay();
  // Has to be set before the pages start: a program with windows finds its X display through this
  // variable.
  process.env.DISPLAY = display.name;
  shell = await startTestPages(answer, { headless: false });
});
// `splice(0)` empties the list while handing the views over, so the next test places its first
// view at x 0 with order 1 again.
afterEach(() => {
  for (const { page } of views.splice(0)) page.close();
});
after(async () => {
  await shell?.close();
  display?.end();
});

/**
 * Refuses `/private` alone, with 401 and a Basic challenge, unless the header decodes to
 * `ada:secret`; `slice(6)` cuts off `Basic `. Without a header the login becomes the text
 * `undefined`, which matches nothing. The input has the focus by itself, so keys that reach the
 * page show up in its value.
 */
function answer({ method, url, headers }: IncomingMessage, response: ServerResponse): void {
  if (method === 'POST') orders++;
  const login = String(headers.authorization && Buffer.from(headers.authorization.slice(6), 'base64'));
  const isRefused = url === '/private' && login !== 'ada:secret';
  // False when nothing is refused, and spreading false adds no header.
  const challenge = isRefused && { 'www-authenticate': 'Basic realm="area"' };
  response.writeHead(isRefused ? 401 : 200, { 'content-type': 'text/html', ...challenge });
  response.end(`<!doctype html><title>${isRefused ? 'refused' : url}</title><input autofocus>`);
}

/**
 * Views lie side by side and do not cover each other: the first at x 0, the second at x 600. The
 * bounds use the count before the push and the order the count after it, so orders begin at 1.
 */
async function open({ isSeen = true } = {}): Promise<ChromiumView> {
  const view = shell.openView();
  view.setBounds({ x: views.length * 600, y: 0, width: 600, height: 700 });
  view.setVisible(isSeen);
  views.push(view);
  view.setOrder(views.length);
  await view.page.load(`${shell.site}/`);
  return view;
}

/**
 * Evaluates in the document that holds the views, where the boxes and notices are, not in a web
 * page. The result comes back as a plain value, so an element arrives as an object, which is
 * merely truthy.
 */
async function inHost(expression: string): Promise<unknown> {
  const { protocol, engine } = shell;
  const command = { expression, returnByValue: true };
  return (await protocol.send('Runtime.evaluate', command, engine.hostTarget.sessionId)).result.value;
}

/** What the box above a view says, once it is seen. */
const boxText = () =>
  inHost(`document.querySelector('.over-view:not(.coming) .box')?.innerText.replace(/\\s+/g, ' ') ?? null`);
const boxSays = (text: string) => until(async () => String(await boxText()).includes(text));

/** Types into a box that has appeared, and presses the last key until the box has gone: it takes none too early. */
async function answerWith(says: string, ...keys: string[]): Promise<void> {
  // Waits for the box before the first key, since the keys ahead of the last are sent once and
  // would be lost. The loop ends as soon as the text differs, so boxes that follow each other need
  // different texts, or the last key would answer the next one too.
  await boxSays(says);
  const last = keys.pop()!;
  for (const key of keys) await display.input('key', key);
  await until(async () => {
    await display.input('key', last);
    return !String(await boxText()).includes(says);
  });
}

// White space is collapsed before comparing, so `Sure? Cancel OK` also checks the order of the
// buttons. In the wish for text, a typed `a` gives `a` and not `xa`: the suggested `x` has to be
// selected when the box appears.
for (const { name, script, says, keys, result } of [
  { name: 'an alert', script: `alert('Done'), 'went on'`, says: 'Done OK', keys: ['Return'], result: 'went on' },
  { name: 'a question', script: `confirm('Sure?')`, says: 'Sure? Cancel OK', keys: ['Return'], result: true },
  { name: 'a question, cancelled', script: `confirm('Sure?')`, says: 'Sure?', keys: ['Escape'], result: false },
  { name: 'a wish for text', script: `prompt('Name?', 'x')`, says: 'Name?', keys: ['a', 'Return'], result: 'a' },
  { name: 'a wish for text, cancelled', script: `prompt('Name?')`, says: 'Name?', keys: ['Escape'], result: null },
]) {
  test(`the user answers ${name}`, { skip }, async () => {
    const { page } = await open();
    // Not awaited here: the script hangs in its dialog until the keys below have answered it.
    const answered = evaluate(page, script);
    await boxSays(`${new URL(shell.site).host} says`);
    await answerWith(says, ...keys);
    assert.equal(await answered, result);
  });
}

test('a box has the keyboard as soon as it is seen, and no answer from before', { skip }, async () => {
  const { page } = await open();
  page.focus();
  await until(async () => {
    await display.input('key', 'a');
    return evaluate(page, 'document.querySelector("input").value !== ""');
  });
  // The page is kept busy for 500 ms, so the Return below is pressed before there is any box. Had
  // it been kept for the box, `confirm` would give true; the expected false comes from the later
  // Escape.
  const answered = evaluate(
    page,
    `for (const end = Date.now() + 500; Date.now() < end; );
    [confirm('Sure?'), prompt('Name?', 'x'), prompt('Place?', 'y')]`,
  );
  await display.input('key', 'Return');
  await answerWith('Sure?', 'Escape');
  for (const says of ['Name?', 'Place?']) {
    await boxSays(says);
    // Types a whole sentence at once, without trying again: a single key lost or sent to the page
    // would show in the final comparison. It also has to replace the suggested `x` or `y`.
    await display.input('type', '--delay', 5, `${says} In full`);
    await answerWith(says, 'Return');
  }
  assert.deepEqual(await answered, [false, 'Name? In full', 'Place? In full']);
});

test('while a page asks, the user goes on elsewhere, and answers once the page has the keyboard', {
  skip,
}, async () => {
  // Opened one after the other, as each place depends on how many views there are already.
  const [asking, other] = [await open(), await open()];
  other.page.focus();
  const answered = evaluate(asking.page, `prompt('Name?')`);
  await boxSays('Name?');
  await until(async () => {
    await display.input('key', 'a');
    return (await evaluate(other.page, 'document.querySelector("input").value')) !== '';
  });
  // Focusing the page has to bring the keyboard to its box, because the box stands in for the page
  // while it asks.
  asking.page.focus();
  await until(async () => {
    await display.input('key', 'b');
    return (await inHost('document.querySelector(".over-view input").value')) !== '';
  });
  await answerWith('Name?', 'Return');
  // How many times `b` was pressed depends on the polling, so the pattern takes any number. An `a`
  // among them would mean that keys meant for the other page had reached the box.
  assert.match(String(await answered), /^b+$/);
});

test('a page that keeps asking can be stopped, until another one takes its place', { skip }, async () => {
  const { page } = await open();
  const answered = evaluate(page, `[confirm('one'), confirm('two'), confirm('three'), prompt('four')]`);
  await answerWith('one', 'Return');
  // Tab reaches the checkbox, space ticks it and Return accepts, so this question still gets true.
  // The two after it get no box and the answers of one who cancels: false and null.
  await answerWith('two Do not let this page ask again', 'Tab', 'space', 'Return');
  assert.deepEqual(await answered, [true, true, false, null]);
  await page.load(`${shell.site}/next`);
  const next = evaluate(page, `confirm('five')`);
  await answerWith('five', 'Return');
  assert.equal(await next, true);
});

// `alert` returns undefined, which turns into null on its way out of the page as a value; the
// first null is no answer to anything.
test('nobody is asked for a page that is not seen, and it goes on at once', { skip }, async () => {
  const view = await open({ isSeen: false });
  const questions = `[alert('one'), confirm('two'), prompt('three', 'x')]`;
  assert.deepEqual(await evaluate(view.page, questions), [null, false, null]);
  view.setVisible(true);
  const answered = evaluate(view.page, `confirm('four')`);
  await boxSays('four');
  // Hiding the page while its box is open aborts the signal that the question was asked with, so
  // the waiting `confirm` gets false and the box goes away.
  view.setVisible(false);
  assert.equal(await answered, false);
  await until(async () => (await boxText()) === null);
});

// The client's answer has to win in both cases. Without it the unseen page would get false and
// null at once, and the seen one would wait for a user. `promptText` has no effect on the
// `confirm`.
for (const isSeen of [true, false]) {
  test(`a client of the debugger answers a page that is ${isSeen ? '' : 'not '}seen`, { skip }, async () => {
    const { page } = await open({ isSeen });
    await page.debugger.attach();
    await page.debugger.send('Page.enable');
    page.debugger.on('message', ({ method }) => {
      if (method !== 'Page.javascriptDialogOpening') return;
      void page.debugger.send('Page.handleJavaScriptDialog', { accept: true, promptText: 'Ada' });
    });
    assert.deepEqual(await evaluate(page, `[confirm('one'), prompt('two'), prompt('three')]`), [true, 'Ada', 'Ada']);
    await until(async () => (await boxText()) === null);
    await page.debugger.send('Page.disable');
  });
}

test('the user decides whether a page with something unsaved may be left', { skip }, async () => {
  const view = await open();
  const { page } = view;
  // Makes the current document one that objects to being left. The listener goes with its
  // document, so this is done again after each move to a new one.
  const edit = async () => {
    await evaluate(page, `addEventListener('beforeunload', (event) => event.preventDefault()), 0`);
    await until(async () => {
      await display.input('key', 'a'); // the engine asks for no page that the user has not touched
      return evaluate(page, 'document.querySelector("input").value !== ""');
    });
  };
  await edit();
  const left = page.load(`${shell.site}/next`);
  // The expectation is attached before the key is pressed, so the load cannot reject with nobody
  // listening. Staying counts as an aborted load, and the address remains the old one.
  const refused = assert.rejects(left, { name: 'LoadError', aborted: true });
  await answerWith('Leave this page?', 'Escape');
  await refused;
  assert.equal(page.url, `${shell.site}/`);
  // This time the page leaves by its own script and not through `load`, and the user is asked all
  // the same.
  await evaluate(page, `location = '/next', 0`);
  await answerWith('Leave this page?', 'Return');
  await until(() => page.title === '/next');
  await edit();
  // An impatient user is asked once, and about the last wish.
  const overtaken = assert.rejects(page.load(`${shell.site}/former`), { aborted: true });
  await boxSays('Leave this page?');
  // The second load overtakes the first while its box is open: the first rejects as aborted, one
  // box is left, and Return then lets the page go to `/latter`.
  const last = page.load(`${shell.site}/latter`);
  await overtaken;
  await until(async () => (await inHost(`document.querySelectorAll('.over-view .box').length`)) === 1);
  await answerWith('Leave this page?', 'Return');
  await last;
  assert.equal(await boxText(), null);
  await edit();
  // With the page hidden there is nobody to ask, and the load has to succeed although the document
  // objects.
  view.setVisible(false);
  await page.load(`${shell.site}/last`);
});

test('a page tells whether it holds something unsaved, seen or not, and goes on', { skip }, async () => {
  const view = await open();
  const { page } = view;
  assert.equal(await page.holdsUnsaved(), false);
  // `isSame` lives in the document's global scope. That it can still be read at the end proves
  // that asking did not replace or reload the document.
  await evaluate(page, `addEventListener('beforeunload', (event) => event.preventDefault()), isSame = true`);
  for (const isSeen of [true, false]) {
    view.setVisible(isSeen);
    assert.equal(await page.holdsUnsaved(), true);
  }
  assert.equal(await boxText(), null);
  assert.deepEqual([page.url, await evaluate(page, 'isSame')], [`${shell.site}/`, true]);
  // A page stuck in a loop cannot say anything, and the answer must then be false instead of a
  // wait without end. Closing the page ends the evaluation; the `catch` takes its failure.
  const hung = evaluate(page, 'for (;;);').catch(() => {});
  assert.equal(await page.holdsUnsaved(), false);
  page.close();
  await hung;
});

// Counts what reaches the server: sending the form makes `orders` 1, the reload declined with
// Escape leaves it at 1, and the one accepted with Return makes it 2. This relies on no other test
// here sending a POST.
test('a form is not sent again without the user, who only wants to load its answer again', { skip }, async () => {
  const { page } = await open();
  await evaluate(page, `document.body.innerHTML = '<form method=post action=/order>', document.forms[0].submit()`);
  await until(() => page.title === '/order' && !page.isLoading);
  for (const { key, times } of [
    { key: 'Escape', times: 1 },
    { key: 'Return', times: 2 },
  ]) {
    page.reload();
    await answerWith('Send the form again?', key);
    await until(() => orders === times && page.title === '/order' && !page.isLoading);
  }
});

test('a page that is used from afar asks nobody here, until it no longer is', { skip }, async () => {
  const { page } = await open();
  const asked = evaluate(page, `confirm('Sure?')`);
  await boxSays('Sure?');
  // Withdraws the open box as well as preventing new ones: the pending `confirm` gets false, and
  // so does the next, without any key. The returned function ends this state.
  const undo = page.askNobody();
  assert.equal(await asked, false);
  assert.equal(await evaluate(page, `confirm('Sure?')`), false);
  undo();
  const askedAgain = evaluate(page, `confirm('Sure?')`);
  await answerWith('Sure?', 'Return');
  assert.equal(await askedAgain, true);
});

// An unseen page shows the refused document, and its address is kept in `missedUrl`. Hiding the
// page while the box is open is no refusal by the user, so the box returns when the page is seen
// again; Escape is one, and ends the asking.
test('a login that came while the page was not seen is asked for once it is', { skip }, async () => {
  const view = await open({ isSeen: false });
  const { page } = view;
  const says = 'asks for your name and password';
  await page.load(`${shell.site.replace('127.0.0.1', 'localhost')}/private`); // no test has signed in there
  assert.equal(page.title, 'refused');
  view.setVisible(true);
  await boxSays(says);
  view.setVisible(false);
  await until(async () => (await boxText()) === null);
  view.setVisible(true);
  await answerWith(says, 'Escape');
  await until(() => page.title === 'refused' && !page.isLoading);
  view.setVisible(false);
  view.setVisible(true);
  await page.load(`${shell.site}/next`); // not overtaken: who has declined is not asked again
  assert.equal(await boxText(), null);
});

test('a site that wants a login asks the user, or nobody', { skip }, async () => {
  const view = await open();
  const { page } = view;
  const url = `${shell.site}/private`;
  // Declining does not make the load fail: the body of the 401 answer is shown, with the title
  // `refused`.
  const declined = page.load(url);
  await answerWith('asks for your name and password', 'Escape');
  await declined;
  assert.equal(page.title, 'refused');

  const overtaken = assert.rejects(page.load(url), { aborted: true });
  await boxSays('asks for your name and password');
  await page.load(`${shell.site}/next`);
  await overtaken;
  await until(async () => (await boxText()) === null);

  const answered = page.load(url);
  await boxSays('asks for your name and password');
  await display.input('type', 'ada');
  // One call moves on to the password field and types there, so the order of the two is fixed.
  await display.input('key', 'Tab', 'type', 'secret');
  await answerWith('asks for your name and password', 'Return');
  await answered;
  assert.equal(page.title, '/private');
});

test('nobody gets past a wrong certificate', { skip }, async (t) => {
  const server = createServer(selfSigned('localhost'), (_, response) => response.end());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close());
  const { page } = await open();
  // Uses `url` before the line that declares it, which works because the function is not called
  // until afterwards. `aborted: false` tells a failed connection from a load that was overtaken.
  const refused = () => assert.rejects(page.load(url), { message: /ERR_CERT_AUTHORITY_INVALID/, aborted: false });
  const url = `https://localhost:${(server.address() as AddressInfo).port}/`;
  await refused();
  await until(() => evaluate(page, 'document.body !== null'));
  // Records the keys in the warning page itself. Without this proof that the whole word arrived,
  // the second refusal could just mean that the page had heard nothing.
  await evaluate(page, `typed = '', addEventListener('keydown', ({ key }) => (typed += key)), 0`);
  await until(async () => {
    await display.input('type', 'thisisunsafe'); // what the engine's warning takes for a yes
    return String(await evaluate(page, 'typed')).includes('thisisunsafe');
  });
  await refused();
});

test('only a seen page fills the screen', { skip }, async () => {
  const view = await open({ isSeen: false });
  view.page.setThrottling(false); // at rest, it would hear nothing until somebody looks
  const fill = 'document.documentElement.requestFullscreen().catch(() => {}).then(() => 0)';
  const isFilled = () => inHost('document.fullscreenElement !== null');
  await evaluate(view.page, fill); // an unseen one believes it
  assert.equal(await isFilled(), false);
  view.setVisible(true);
  // Hiding comes last, because a hidden view could not fill the screen again for another way of
  // leaving.
  for (const leave of [() => display.input('key', 'Escape'), async () => view.setVisible(false)]) {
    await until(async () => {
      await evaluate(view.page, fill); // once more where a late key has ended it
      return isFilled();
    });
    await until(async () => {
      await leave();
      return !(await isFilled());
    });
  }
});

test('a page that fills the screen is named, and again when the user begins to type', { skip }, async () => {
  const { page } = await open();
  const notice = () => inHost(`document.querySelector('.notices:popover-open')?.textContent`);
  const isNamed = async () => String(await notice()).startsWith(`${new URL(shell.site).host} fills the screen.`);
  await until(async () => {
    await evaluate(page, 'document.documentElement.requestFullscreen().catch(() => {}).then(() => 0)');
    return isNamed();
  });
  // The first notice must have gone by itself, or the next step would find it still open and pass
  // without any typing.
  await until(async () => !(await notice()));
  await until(async () => {
    await display.input('type', 'secret');
    return isNamed();
  });
  await until(async () => {
    await display.input('key', 'Escape');
    return (
      (await inHost(`document.querySelector('.notices') === null`)) && !(await inHost('document.fullscreenElement'))
    );
  });
});

test('a seen page prints as often as the user wants, and by itself no more than three times', { skip }, async () => {
  const [{ page }, { page: loud }] = [await open(), await open()];
  const { protocol } = shell;
  const hasPrintWindow = async () => {
    const { targetInfos } = await protocol.send('Target.getTargets');
    return targetInfos.some(({ url }: { url: string }) => url === 'chrome://print/');
  };
  // A page stands still in `print()` while its print window is open, so windows are closed with
  // Escape until the given work has settled. Returns the same promise, so that callers get its
  // result or its failure.
  const closePrintWindows = async (work: Promise<unknown>) => {
    let isOver = false;
    work.finally(() => (isOver = true));
    await until(async () => {
      if (await hasPrintWindow()) await display.input('key', 'Escape');
      return isOver;
    });
    return work;
  };
  await evaluate(page, 'count = 0, onbeforeprint = () => count++, 0');
  for (let press = 0; press < 4; press++) await closePrintWindows(evaluate(page, 'print(), 0'));
  assert.equal(await evaluate(page, 'count'), 4);
  page.focus();
  await until(async () => {
    await display.input('key', 'ctrl+p');
    return hasPrintWindow();
  });
  await loud.debugger.attach();
  const press = { type: 'mousePressed', x: 9, y: 9, button: 'left', clickCount: 1 };
  await assert.rejects(loud.debugger.send('Input.dispatchMouseEvent', press), /print window/); // which would swallow it
  await closePrintWindows(until(async () => !(await hasPrintWindow())));

  // Sent as a bare `Runtime.evaluate`, which does not count as an act of the user. `onbeforeprint`
  // counts the prints that really begin: of nine calls, three.
  const expression = 'count = 0, onbeforeprint = () => count++; for (let at = 0; at < 9; at++) print(); count';
  const answer = await closePrintWindows(loud.debugger.send('Runtime.evaluate', { expression }));
  assert.equal((answer as { result: { value: number } }).result.value, 3);
});
