/*
 * Drives AppSourceReviews through its public methods, with a small catalog, sandboxes and access
 * service that all live in memory. Before each test they are made anew; the catalog reads and
 * writes the map `installed`, so a test changes that map to act as if the app had been installed
 * or replaced elsewhere. A test first asks for a review and then uses its token to read, open,
 * stop, install or discard. What a preview leaves behind is looked up in the sandboxes and the
 * access state.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { AppSummary } from '../../../shared/platform-contracts/apps.ts';
import type { AccessService } from '../../access/index.ts';
import { createTestAccess } from '../../access/testing.ts';
import { EntryError } from '../../registry/index.ts';
import { testAsset, testPackage } from '../testing.ts';
import type { PackageSnapshot } from './package-snapshot.ts';
import { AppSourceReviews } from './source-reviews.ts';
import { TestSandboxes } from './testing-sandboxes.ts';

/**
 * The refusal for a token that is unknown, discarded or expired: the reviews make no difference
 * between these.
 */
const REVIEW_AGAIN = { code: 'invalid_args', userMessage: 'Review the app source again.' };
const TWO_VIEWS = [
  { name: 'main', entry: 'view.js' },
  { name: 'more', entry: 'view.js' },
];
/**
 * The text has a character of two bytes in UTF-8, and the image a byte, 255, that UTF-8 does not
 * have. Each would come out changed if it were read with the other's encoding.
 */
const HELLO = testPackage({ id: 'hello', name: 'Hello', actions: ['a.b'], views: TWO_VIEWS }, [
  testAsset('view.js', 'let word = "é";'),
  testAsset('logo.png', new Uint8Array([1, 2, 255])),
]);

let installed: Map<string, string>;
let sandboxes: TestSandboxes;
let access: AccessService;
let reviews: AppSourceReviews;

beforeEach(() => {
  installed = new Map();
  sandboxes = new TestSandboxes();
  ({ access } = createTestAccess({ connectors: [], apps: [], connections: [] }));
  const catalog = {
    checkImport() {},
    installedRevision: (id: string) => installed.get(id) ?? null,
    async installSnapshot(
      { definition: { id }, revision }: PackageSnapshot,
      { expectedRevision }: { expectedRevision?: string | null } = {},
    ) {
      // An app that is not installed counts as null, so a caller must expect null explicitly.
      // Leaving out the revision gives undefined, which equals neither null nor a string and is
      // refused.
      if ((installed.get(id) ?? null) !== expectedRevision) throw new EntryError('invalid_args', 'changed');
      installed.set(id, revision);
      return { id, revision } as AppSummary;
    },
  };
  reviews = new AppSourceReviews(catalog, sandboxes, access);
});

/**
 * Two calls with the same arguments ask for the same source, so they give one review unless the
 * installed revision has changed between them.
 */
function review({ snapshot = HELLO, revision = 'r1', creator = 'user' } = {}) {
  return reviews.review(snapshot, '/apps/hello', revision, creator);
}

test('the same source is reviewed once for each who asks, as long as the installed app stays', (t) => {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'] });
  const first = review();
  // A review made anew would expire a second later than the first, so equality also shows that
  // asking again does not prolong it.
  t.mock.timers.tick(1_000);
  assert.deepEqual(review(), first);
  installed.set('hello', HELLO.revision);
  // Each of these differs from the first review in the installed revision, and the last two also
  // in who asks or in the source revision. None may be answered with a known review, which makes
  // four tokens.
  const others = [review(), review({ creator: 'chat' }), review({ revision: 'r2' })];
  assert.equal(others[0]?.installedRevision, HELLO.revision);
  assert.equal(new Set([first, ...others].map(({ token }) => token)).size, 4);
  assert.deepEqual(reviews.list(), { reviews: [first, ...others] });
});

test('a review shows the manifest and every file', () => {
  const { token } = review();
  assert.deepEqual(reviews.read(token).files, [
    {
      key: 'manifest.json',
      mime: 'application/json',
      encoding: 'utf8',
      content: JSON.stringify(HELLO.definition, null, 2),
    },
    { key: 'view.js', mime: 'text/javascript', encoding: 'utf8', content: 'let word = "é";' },
    { key: 'logo.png', mime: 'image/png', encoding: 'base64', content: 'AQL/' },
  ]);
});

test('eight reviews are kept at a time', async () => {
  // The source revisions r0 to r7 differ, so none of the calls finds a known review. The ninth
  // asks for r9 for the same reason.
  const tokens = Array.from({ length: 8 }, (_, index) => review({ revision: `r${index}` }).token);
  const ninth = () => review({ revision: 'r9' });
  assert.throws(ninth, { code: 'rate_limited', userMessage: 'Discard an app review before creating another.' });
  await reviews.discard(tokens[0]!);
  // The second time the token is unknown, and discarding it does nothing instead of failing.
  await reviews.discard(tokens[0]!);
  ninth();
});

test('nobody is asked to review what the agent has installed', async () => {
  review();
  // Reviews are settled by the revision of their package, so a different package leaves this one
  // alone.
  await reviews.settle('another');
  assert.equal(reviews.list().reviews.length, 1);
  await reviews.settle(HELLO.revision);
  assert.equal(reviews.list().reviews.length, 0);
});

test('a preview may do nothing, and is gone without a trace when it stops', async () => {
  const { token } = review();
  const view = await reviews.open(token, 'main');
  assert.match(view.appId, /^preview-[0-9a-f-]{36}$/);
  assert(sandboxes.registered.has(view.appId));
  const app = access.state().apps.find(({ id }) => id === view.appId);
  assert.deepEqual([app?.name, access.available(view.appId)], ['Preview: Hello', true]);
  reviews.layout(token, view.viewId, { x: 1, y: 2, width: 3, height: 4 }, true);
  assert.equal(sandboxes.layouts.length, 1);

  await reviews.stop(token);
  // The review itself still lives after the stop, hence `not_found` for the view and not the
  // request to review again.
  assert.throws(() => reviews.layout(token, view.viewId, { x: 1, y: 2, width: 3, height: 4 }, true), {
    code: 'not_found',
  });
  assertNothingLeft();
});

/**
 * The access service starts without apps, so an empty list means that the preview's own entry has
 * gone too.
 */
function assertNothingLeft(): void {
  assert.deepEqual([sandboxes.views.size, sandboxes.registered.size, access.state().apps], [0, 0, []]);
}

/**
 * The expected names fit a limit of 100 code points, of which "Preview: " takes 9. That leaves 91
 * letters in the first case. The family is five code points joined into one character: after 90
 * letters it would end at 104, so it is dropped whole. Alone, 18 of them make 99 and a nineteenth
 * would make 104.
 */
const names: { kind: string; name: string; shown: string }[] = [
  { kind: 'a long name', name: 'a'.repeat(100), shown: `Preview: ${'a'.repeat(91)}` },
  { kind: 'a joined character at the limit', name: `${'a'.repeat(90)}👩‍👩‍👧`, shown: `Preview: ${'a'.repeat(90)}` },
  { kind: 'joined characters alone', name: '👩‍👩‍👧'.repeat(20), shown: `Preview: ${'👩‍👩‍👧'.repeat(18)}` },
];

for (const { kind, name, shown } of names) {
  test(`a preview shows as much of the name as fits: ${kind}`, async () => {
    const { token } = review({ snapshot: testPackage({ id: 'hello', name }) });
    const { appId } = await reviews.open(token, 'main');
    assert.equal(access.appName(appId), shown);
  });
}

test('the apps screen starts each preview anew, and a chat keeps the view that it shows', async () => {
  const { token } = review();
  const first = await reviews.open(token, 'main');
  const second = await reviews.open(token, 'main');
  const inChat = await reviews.open(token, 'main', 'chat/1');
  // The second opening has closed the first view, since both are on the apps screen. The chat is a
  // place of its own and changes nothing there.
  assert.deepEqual([...sandboxes.views.keys()], [second.viewId, inChat.viewId]);
  assert.notEqual(first.viewId, second.viewId);
  assert.deepEqual(await reviews.open(token, 'main', 'chat/1'), inChat);

  // The view is closed behind the back of the reviews, which still hold its preview. They notice
  // only because they ask the sandboxes for its contents.
  await sandboxes.closeView(inChat.viewId); // the app has crashed
  assert.equal(reviews.view(token, 'chat/1'), undefined);
  const again = await reviews.open(token, 'main', 'chat/1');
  const other = await reviews.open(token, 'more', 'chat/1');
  assert.notEqual(again.viewId, inChat.viewId);
  assert.deepEqual(reviews.view(token, 'chat/1'), other);
  assert.deepEqual([...sandboxes.views.keys()], [second.viewId, other.viewId]);
  // The name is checked before the old preview is closed, so a wrong one costs the place nothing.
  await assert.rejects(reviews.open(token, 'none'), { code: 'not_found' });
});

test('a review shows in eight places at most', async () => {
  const { token } = review();
  for (let chat = 1; chat <= 8; chat++) await reviews.open(token, 'main', `chat/${chat}`);
  await assert.rejects(reviews.open(token, 'main', 'chat/9'), { code: 'rate_limited' });
  // This chat already has one of the eight places, so changing its view needs no ninth.
  await reviews.open(token, 'more', 'chat/8');
});

test('after five minutes nothing of a review is left', async (t) => {
  // `setImmediate` stays real, because the sandboxes need it to open a view.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'] });
  const { token } = review();
  await reviews.open(token, 'main', 'chat/1');
  t.mock.timers.tick(299_999);
  reviews.read(token);
  // Listening starts only here, since creating the review and opening the preview announce changes
  // as well.
  let heard = 0;
  reviews.onChange(() => heard++);
  // At 300,000 ms the expiry equals the clock, which no longer counts as live, and the timer
  // discards the review in the same tick.
  t.mock.timers.tick(1);
  assert.throws(() => reviews.read(token), REVIEW_AGAIN);
  assert.equal(reviews.view(token, 'chat/1'), undefined);
  assert.equal(heard, 1);
  // The timer does not wait for the preview to close, so the test gives that a turn.
  await new Promise(setImmediate);
  assertNothingLeft();
});

test('what was reviewed is installed, unless the installed app has changed', async () => {
  const { token } = review();
  await reviews.open(token, 'main');
  // The review was made when nothing was installed and so expects null. The previews are closed
  // before the catalog refuses, which is why nothing is left even then.
  installed.set('hello', 'other');
  await assert.rejects(reviews.install(token), { userMessage: 'changed' });
  assertNothingLeft();

  installed.clear();
  // The same token works again after the failed attempt. Success is what ends the review.
  assert.deepEqual(await reviews.install(token), { id: 'hello', revision: HELLO.revision });
  assert.throws(() => reviews.read(token), REVIEW_AGAIN);
});

test('one thing at a time happens to a review', async () => {
  const { token } = review();
  // Not awaited on purpose: the review is marked busy before `open` first waits, so the three
  // calls below meet it in that state.
  const opening = reviews.open(token, 'main');
  for (const other of [reviews.open(token, 'more'), reviews.stop(token), reviews.install(token)]) {
    await assert.rejects(other, { code: 'unavailable' });
  }
  await opening;
  await reviews.stop(token);
});

/**
 * The two refusals differ because a closed document replaces the whole map of reviews, while a
 * discarded review is only missing from it.
 */
const ends: { name: string; end: (token: string) => Promise<void>; refusal: object }[] = [
  { name: 'its document is gone', end: () => reviews.documentClosed(), refusal: { code: 'unavailable' } },
  { name: 'its review is discarded', end: (token) => reviews.discard(token), refusal: REVIEW_AGAIN },
];

for (const { name, end, refusal } of ends) {
  test(`a preview that opens while ${name} does not stay`, async () => {
    const { token } = review();
    const opening = reviews.open(token, 'main');
    // The ending finds no preview to close, because the review gets it only once it is open. The
    // opening has to notice the end by itself and clear up after itself.
    await end(token);
    await assert.rejects(opening, refusal);
    assertNothingLeft();
  });
}
