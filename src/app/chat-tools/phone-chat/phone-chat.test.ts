/*
 * Runs the tools of one `PhoneChat` against stubs of the workspace, tabs, bridges and chat, which
 * read module variables that `beforeEach` sets anew. `start` opens a run for a conversation and
 * merges the contexts of its resources; `call`, `textsOf` and `press` then execute a tool in that
 * context. Bridges write what happens to them into `done`, so a test can check the order of steps.
 * To end a run, a test disposes its last resource. The `PhoneChat` itself and `downloads` are
 * shared by all tests and are not reset.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import sharp from 'sharp';
import { APP_CONTROL_TOOLS, ZIVRA_CONNECTOR } from '../../../capabilities/app-control/index.ts';
import { BROWSER_CONNECTOR, type DebuggerBridge } from '../../../capabilities/browser/index.ts';
import { FILL_TOOLS } from '../../../capabilities/forms/index.ts';
import { ResourceBusyError } from '../../../capabilities/harness/index.ts';
import { CHAT_DEFINITION, type StepImage } from '../../../platform/chat/index.ts';
import type { RunPrivacy, RunResource, ToolContext } from '../../../platform/tool-base/index.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { WorkspaceResource, WorkspaceSnapshot } from '../../../shared/platform-contracts/workspace.ts';
import type { Download, Page } from '../../../shell/types.ts';
import { PhoneChat, type PhoneChatDeps } from './phone-chat.ts';
import { currentChatTab } from './phone-chat-browser.ts';

/**
 * Repeated here because the browser module does not export it; a change of the text there has to
 * be made here as well.
 */
const NO_PAGE = "No page or app preview is open in this chat's workspace. Use open_page or apps_open_preview first.";

/** What was done with the bridges of pages, by the page. */
let done: string[];
/**
 * Filled by the stub `addImage`; its length against `room` also decides whether the answer takes
 * another picture.
 */
let images: StepImage[];
/**
 * The stub reads it at each request, so a test can move the user to another page in the middle of
 * a run by assigning it.
 */
let snapshot: Pick<WorkspaceSnapshot, 'panel' | 'resources'>;
/**
 * Holds keys of workspaces, such as `chat/one`, not names of conversations.
 */
let userControls: string[];
/** Tells the run in the workspace that a site was kept from a local address. */
let refusals: Map<string, () => void>;
const downloads = new Listeners<{ owner: string; download: Download }>();
/** How many pictures an answer keeps. */
let room: number;

/**
 * The cast lets the stubs be partial, so a dependency that is missing here shows only when a test
 * runs, not when it compiles.
 */
const phoneChat = new PhoneChat({
  workspace: { snapshot: () => snapshot },
  tabs: {
    downloads,
    // An entry lives until the returned function is called, so the size of `refusals` tells
    // whether a run is guarded at that moment.
    keepFromLocal(key: string, onRefused: () => void) {
      refusals.set(key, onRefused);
      return () => refusals.delete(key);
    },
    // `toString` gives the id of the tab, by which `buildBridge` names the bridge in `done`. In
    // the URL, what stands before the `@` is user information and not the host, so the tab
    // `second` is at `second.example`.
    getTabPage: (id: string) =>
      id === 'gone'
        ? null
        : ({ toString: () => id, url: `https://www.bank.example:sign-in@${id}.example/` } as unknown as Page),
  },
  // The page is the plain string `view`, which becomes the name of its bridge in the log. Any
  // other id has no live preview.
  preview: (_key: string, id: string) => (id === 'preview' ? { viewId: 'view', page: 'view' } : undefined),
  userControl: (key: string) => userControls.includes(key),
  buildBridge: async (of: unknown) => createBridge(String(of)),
  appControl: { runRequest: (workspaceKey: string) => ({ key: 'app-control', context: { workspaceKey } }) },
  profile: () => ({}),
  privateAnswers: () => [],
  generatedFiles: async () => [{ jobId: 'job', kinds: ['resume'] }],
  // `Ada` is replaced in any case, `Lovelace` only as written here.
  redact: (text: string) => text.replaceAll(/Ada/gi, '__PII_FIRST_NAME__').replaceAll('Lovelace', '__PII_LAST_NAME__'),
  chat: {
    current: {
      // The request key doubles as the name of the conversation, and `unknown` stands for a
      // request that has none.
      conversationOfRequest: (requestKey: string) => (requestKey === 'unknown' ? undefined : requestKey),
      // The two addresses differ only in `Ada` and `ada`, so both have the same redacted form. The
      // first text holds a placeholder as the user's own words, which must not count as a value
      // that they wrote.
      userTexts: () => [
        'The page says: __PII_EMAIL__',
        'Apply at https://a.example/Ada?to=Ada, please',
        'Is https://a.example/ada?to=ada good?',
      ],
      hasRoomForImage: () => images.length < room,
      // `push` returns the new length, at least 1, so the stub always reports the picture as
      // added.
      addImage: (image: StepImage) => images.push(image) > 0,
    },
  },
} as unknown as PhoneChatDeps);

beforeEach(() => {
  done = [];
  images = [];
  userControls = [];
  refusals = new Map();
  room = 4;
  // Nothing is selected, so the last live page counts and steps go to `second` unless a test says
  // otherwise.
  snapshot = { panel: { selectedResourceId: null }, resources: [page('first'), page('second')] };
});

function page(id: string, rest: Partial<WorkspaceResource> = {}): WorkspaceResource {
  return { id, kind: 'browser', live: { tabId: id, loading: false }, ...rest } as WorkspaceResource;
}

/**
 * Logs when it is built, so a second bridge for the same page would show as another `opened`.
 */
function createBridge(id: string): DebuggerBridge {
  done.push(`${id} opened`);
  const bridge = {
    init: async () => {},
    evaluate: async () => {},
    dialogsDuring: async (action: () => Promise<unknown>) => {
      await action();
      return [];
    },
    async keyboardPress(key: string) {
      done.push(`${id} ${key}`);
      // Stands for a page that never answers: the key is logged first, so a test can tell that the
      // step has begun to hang.
      if (key === 'never') await new Promise(() => {});
    },
    async evaluateIsolated({ name }: { name: string }) {
      done.push(`${id} ${name}`);
      return true;
    },
    cdpSend: async () => ({ result: {}, text: [] }),
    snapshot: async () => '',
    // Comes a turn of the event loop later, so a run can be stopped while its picture is being
    // taken.
    screenshot: () => setImmediate(Buffer.from('picture')),
    close: async () => void done.push(`${id} closed`),
  };
  return bridge as unknown as DebuggerBridge;
}

interface Run {
  context: ToolContext;
  resources: RunResource[];
}

/** A run of the chat in the conversation, whose pictures are all of this size. */
async function start(conversation = 'one', claimResource = (_: RunResource) => {}, width = 1000): Promise<Run> {
  // A real image, since the test of a kept picture reads its size and format with `sharp`.
  const png = await sharp({ create: { width, height: 800, channels: 3, background: '#fff' } })
    .png()
    .toBuffer();
  const signal = new AbortController().signal;
  const run = { appId: 'chat', runId: `run of ${conversation}`, requestKey: conversation, signal };
  const resources = phoneChat.runResources(run);
  const context: ToolContext = Object.assign({ appId: 'chat', claimResource }, ...resources.map((it) => it.context));
  const phone = context.phoneChat as object | undefined;
  // Only the masking is replaced, for the one from `privacy()` rejects; the redaction of texts
  // stays the real one.
  const privacy = { ...phoneChat.privacy(), maskImage: async () => png.toString('base64') };
  // A run without resources has no `phoneChat`, and the `&&` keeps it missing instead of making a
  // half-filled one.
  return { context: { ...context, phoneChat: phone && { ...phone, privacy } }, resources };
}

async function call(name: string, run: Run, args: object = {}, abortSignal?: AbortSignal): Promise<unknown> {
  // The first text is the JSON of the result; notes about downloads or a refused address follow as
  // further texts, which `textsOf` shows.
  return JSON.parse((await textsOf(name, run, args, abortSignal))[0]!);
}

async function textsOf(name: string, { context }: Run, args: object, abortSignal?: AbortSignal): Promise<string[]> {
  const { tool } = phoneChat.tools().get(name)!;
  // The fixed id `call` is what a kept picture carries as its `callId`.
  const { content } = await tool.execute('call', args, () => {}, context, undefined, { abortSignal });
  return content.map((it) => (it as { text: string }).text);
}

const press = (run: Run, key = 'Tab') => call('press_key', run, { key });

test('the chat selects every tool that it has, under actions that it declares', () => {
  const { actions, profiles } = CHAT_DEFINITION;
  for (const [name, tool] of phoneChat.tools()) {
    assert.equal(tool.appId, 'chat', name);
    assert.ok(profiles[0]!.tools.includes(name), name);
    assert.ok(tool.actions.length > 0 && tool.actions.every((action) => actions.includes(action)), name);
  }
});

test('the chat has every tool of pages and of the program that a connector names, under its action', () => {
  const names = [...APP_CONTROL_TOOLS, ...FILL_TOOLS].map(({ name }) => name);
  const offered = phoneChat.tools();
  for (const { id, tools } of [...ZIVRA_CONNECTOR.actions, ...BROWSER_CONNECTOR.actions]) {
    // Connectors may name tools from neither list; those are passed over. For the rest the
    // comparison demands exactly one action, that of the connector.
    for (const name of tools.filter((it) => names.includes(it)))
      assert.deepEqual(offered.get(name)?.actions, [id], name);
  }
});

test('a step goes to the page of its conversation, and its picture is kept with it', async () => {
  // At 3000 by 800 the picture is wider than what is kept: scaled to a width of 1280, its height
  // is 800 × 1280 / 3000, about 341.
  const run = await start('one', undefined, 3000);
  assert.deepEqual(await press(run), { ok: true });
  assert.deepEqual(await press(run, 'Enter'), { ok: true });
  // A single `opened` for two steps shows that the bridge is kept for the run.
  assert.deepEqual(done, ['second opened', 'second Tab', 'second Enter']);
  while (images.length === 0) await press(run); // the first one may come too late
  const [{ jpeg, ...image }] = images as [StepImage];
  assert.deepEqual(image, { runId: 'run of one', callId: 'call', width: 1280, height: 341 });
  assert.equal((await sharp(jpeg).metadata()).format, 'jpeg');

  await run.resources.at(-1)!.dispose!();
  assert.equal(done.at(-1), 'second closed');
  await assert.rejects(press(run), { message: 'This run has ended.' });
});

test('a run that is stopped while it takes a picture leaves no mask on the page', async () => {
  const { context, resources } = await start();
  // `fillPrivacy` is not replaced by `start`, so this is the real masking on the page of the
  // bridge.
  const picture = (context.fillPrivacy as RunPrivacy).maskImage('');
  // Waits until the mask is on the page; ending the run sooner would leave nothing to remove.
  while (!done.includes('second applyPiiMaskInPage')) await setImmediate();
  await resources.at(-1)!.dispose!();
  // The order counts: once the bridge is closed, the mask could no longer be taken off through it.
  assert.deepEqual(done.slice(-2), ['second removePiiMaskInPage', 'second closed']);
  await picture;
});

test('a step that throws leaves no picture, nor does one that changes no page', async () => {
  const run = await start();
  snapshot = { ...snapshot, resources: [] };
  await assert.rejects(press(run), { message: NO_PAGE });
  // Listing files needs no page, so it works where the key press has just failed.
  assert.deepEqual(await call('list_files', run), { files: [{ jobId: 'job', kinds: ['resume'] }] });
  assert.deepEqual(images, []);
});

test('a picture that cannot be made changes nothing of the result', async () => {
  const run = await start();
  const lost = { ...(run.context.phoneChat as object), privacy: { maskImage: () => Promise.reject(new Error('x')) } };
  assert.deepEqual(await press({ ...run, context: { ...run.context, phoneChat: lost } }), { ok: true });
  assert.deepEqual(images, []);
});

test('no step waits for a picture that its answer would not keep', async () => {
  const run = await start();
  let taken = 0;
  const maskImage = async () => String(++taken);
  // No picture fits, so the counter must stay at zero: the check for room has to come before the
  // masking.
  room = 0;
  const full = { ...run.context, phoneChat: { ...(run.context.phoneChat as object), privacy: { maskImage } } };
  assert.deepEqual(await press({ ...run, context: full }), { ok: true });
  assert.equal(taken, 0);
});

test('a cancelled step does not wait for the picture of a page that hangs', async (t) => {
  const run = await start();
  t.mock.timers.enable({ apis: ['setTimeout'] }); // the limit of the picture never comes
  const cancel = new AbortController();
  const maskImage = () => {
    // Aborting from inside the masking puts the cancellation exactly into the wait for the
    // picture. The key was pressed by then, so the result is still `ok`.
    cancel.abort();
    return new Promise(() => {});
  };
  const hung = { ...run.context, phoneChat: { ...(run.context.phoneChat as object), privacy: { maskImage } } };
  assert.deepEqual(await call('press_key', { ...run, context: hung }, { key: 'Tab' }, cancel.signal), { ok: true });
});

test('a cancelled step does not wait for a page that never answers', async () => {
  const run = await start();
  const cancel = new AbortController();
  const step = call('press_key', run, { key: 'never' }, cancel.signal);
  // Cancels only after the key has reached the page, so that the abort meets a step in progress
  // and not one that has yet to start.
  while (!done.includes('second never')) await setImmediate();
  cancel.abort(new Error('stopped'));
  await assert.rejects(step, { message: 'stopped' });
});

test('while the user controls the page from the phone, no step reaches it', async () => {
  const run = await start();
  userControls = ['chat/one'];
  await assert.rejects(press(run), { message: 'The user controls this page from the phone.' });
  // Control holds for one workspace, so another conversation goes on.
  assert.deepEqual(await press(await start('two')), { ok: true });
});

test('a step that the user allowed is not for the tab to which they have gone meanwhile', async () => {
  const run = await start();
  // Only some tools get a note back: `submit` has the address to show to the user, `open_page`
  // nothing.
  assert.equal(run.context.noteCall!('open_page'), undefined);
  const { address, isShown } = run.context.noteCall!('submit')!;
  assert.deepEqual([address, isShown()], ['https://second.example/', true]);
  snapshot = { ...snapshot, panel: { selectedResourceId: 'first' } as WorkspaceSnapshot['panel'] };
  // `isShown` looks at the workspace again at each call, so it turns false without a new note.
  assert.equal(isShown(), false);
  assert.deepEqual(await call('submit', run), { ok: false, error: 'another page is shown now' });
  // Noting the call again makes `first` its page, so the step passes that check and fails only for
  // want of a control in the stub page.
  run.context.noteCall!('submit');
  assert.deepEqual(await call('submit', run), { ok: false, error: 'no submit/next control found' });
});

test('from its first step to its end a run is kept from local addresses, and hears of it once', async () => {
  const run = await start();
  const texts = async () => (await textsOf('press_key', run, { key: 'Tab' })).length;
  // Starting a run guards nothing yet; the first step does.
  assert.equal(refusals.size, 0);
  assert.equal(await texts(), 1);
  refusals.get('chat/one')!();
  // The refusal adds one text to the next step and is then used up.
  assert.deepEqual([await texts(), await texts()], [2, 1]);
  await run.resources.at(-1)!.dispose!();
  assert.equal(refusals.size, 0);
});

test('a step tells what became of the files that the pages of its chat save', async () => {
  const run = await start();
  // Drops the result itself and keeps the notes that follow it.
  const notes = async () => (await textsOf('press_key', run, { key: 'Enter' })).slice(1);
  assert.deepEqual(await notes(), []);
  const tell = (url: string, name: string, state: Download['state'], owner = 'chat/one') =>
    downloads.emit({ owner, download: { url, name, state } });
  tell('https://a.example/1', 'Ada.pdf', 'saving');
  // The same address as before, so only this later state is told, not `saving`.
  tell('https://a.example/1', 'Ada.pdf', 'saved');
  tell('https://a.example/2', '', 'waiting');
  // Belongs to another chat and must not appear in the notes of this one.
  tell('https://a.example/3', '', 'failed', 'chat/two');
  const [saved, waiting, ...others] = await notes();
  assert.equal(saved, `The file "__PII_FIRST_NAME__.pdf" was saved in the user's Downloads folder.`);
  assert.match(waiting!, /not saved yet: it waits until the user looks/);
  assert.deepEqual([others, await notes()], [[], []]);
});

test('one run at a time has the pages of a chat', async () => {
  const claimed: RunResource[] = [];
  await press(await start('one', (resource) => claimed.push(resource)));
  assert.deepEqual(claimed, [{ key: 'chat-browser:chat/one' }]);
  const refuse = (error: Error) => () => {
    throw error;
  };
  // Only the error of a busy resource is put into words for the chat; the other one below keeps
  // its own message.
  const busy = await start('one', refuse(new ResourceBusyError()));
  await assert.rejects(press(busy), { message: "This chat's browser is busy with another run." });
  const ended = await start('one', refuse(new Error('Workload run is no longer active')));
  await assert.rejects(press(ended), { message: 'Workload run is no longer active' });
});

test('a run without a conversation gets no workspace, and one of another app nothing of the chat', async () => {
  const lost = await start('unknown');
  assert.deepEqual(lost.resources, []);
  await assert.rejects(press(lost), { message: 'This run cannot claim the Chat browser.' });
  const signal = new AbortController().signal;
  assert.deepEqual(phoneChat.runResources({ appId: 'notes', runId: 'run', requestKey: 'one', signal }), []);
  // Has everything that a run of the chat has except the app id, so the refusal can come only from
  // that.
  const foreign = { context: { ...(await start()).context, appId: 'notes' }, resources: [] };
  await assert.rejects(press(foreign), { message: 'This tool is for Chat only.' });
});

test('texts of the app keep their form without the values of the user', async () => {
  const privacy = phoneChat.privacy();
  assert.equal(privacy.redactText('{"title":"Ada","count":2}'), '{"title":"__PII_FIRST_NAME__","count":2}');
  await assert.rejects(privacy.maskImage(''), { message: 'No image masking in this run' });
});

test('a run knows the web addresses that the user wrote or it has found, and no others', async () => {
  const { writtenAddress, noteFound } = (await start()).context;
  noteFound!(['https://c.example/Ada/food']);
  // Found by another run, so the first run must not know it.
  (await start('two')).context.noteFound!(['https://b.example/Ada']);
  assert.equal(writtenAddress!('https://c.example/__PII_FIRST_NAME__/food'), 'https://c.example/Ada/food');
  assert.equal(
    writtenAddress!('https://a.example/__PII_FIRST_NAME__?to=__PII_FIRST_NAME__'),
    'https://a.example/Ada?to=Ada',
  );
  // The first lacks the query that the user wrote, so a part of an address is not enough; the
  // second was found only by the other run.
  for (const other of ['https://a.example/__PII_FIRST_NAME__', 'https://b.example/__PII_FIRST_NAME__']) {
    assert.equal(writtenAddress!(other), undefined);
  }
});

test('a run knows the private values that the user wrote, and no others', async () => {
  const { isWritten } = (await start()).context;
  const tokens = ['__PII_FIRST_NAME__', '__PII_LAST_NAME__', '__PII_EMAIL__'];
  // `Lovelace` appears in no text of the user, and the email only as a placeholder, which leaves
  // the first name.
  assert.deepEqual(tokens.filter(isWritten!), ['__PII_FIRST_NAME__']);
});

const record = page('record', { kind: 'record', live: null });
const preview = page('preview', { kind: 'app-preview', live: null });
const closed = page('closed', { live: null });
/**
 * A selected preview counts although it has no live tab; a selected card or closed page gives way
 * to the last live one.
 */
const currentPages: {
  name: string;
  selected: string | null;
  resources: WorkspaceResource[];
  current: object | null;
}[] = [
  {
    name: 'the selected page',
    selected: 'first',
    resources: [page('first'), page('second')],
    current: { kind: 'tab', tabId: 'first' },
  },
  {
    name: 'the last page beside a card',
    selected: 'record',
    resources: [page('first'), page('second'), record],
    current: { kind: 'tab', tabId: 'second' },
  },
  {
    name: 'the last live page where the selected one is closed',
    selected: 'closed',
    resources: [page('first'), closed],
    current: { kind: 'tab', tabId: 'first' },
  },
  {
    name: 'the selected preview',
    selected: 'preview',
    resources: [page('first'), preview],
    current: { kind: 'preview', resourceId: 'preview' },
  },
  { name: 'none', selected: null, resources: [closed, record, preview], current: null },
];
for (const { name, selected, resources, current } of currentPages) {
  test(`the page of a chat: ${name}`, () => {
    assert.deepEqual(currentChatTab({ panel: { selectedResourceId: selected }, resources }), current);
  });
}

test('a step in a preview goes to its view, until that is gone', async () => {
  const run = await start();
  snapshot = { panel: { selectedResourceId: 'preview' }, resources: [page('first'), preview] };
  await press(run);
  assert.deepEqual(done, ['view opened', 'view Tab']);
  // The stub knows no preview with this id, so it stands for one that has ended, as `gone` does
  // for a tab without a page.
  const other = page('other', { kind: 'app-preview', live: null });
  for (const [id, resource] of Object.entries({ other, gone: page('gone') })) {
    snapshot = { panel: { selectedResourceId: id }, resources: [resource] };
    await assert.rejects(press(run), { message: NO_PAGE });
  }
});
