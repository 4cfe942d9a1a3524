/*
 * Runs the real bridge script and the real dispatcher against a simulated page whose delays come
 * from a seeded random source. A Scene holds both sides: entries that answer with a running count,
 * and a record of what the present document asked and heard. The tests act on it, let the page run
 * until isSettled holds, and then compare the record with the count. A failure names its seed,
 * which brings the same course of events back.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import Type from 'typebox';
import { BRIDGE_SCRIPT_ENTRY, DesktopDispatcher, setupBridgeIpc, uiOrigin } from '../src/platform/ingress/ipc/index.ts';
import { EmptyArgs, type Entry, EntryRegistry } from '../src/platform/registry/index.ts';
import { LIMITS } from '../src/shell/chromium/bridge/link.ts';
import { SimulatedPage } from './simulated-page.ts';

// Both ends of the road between pages and main against each other: whatever happens in between, each call settles
// and each stream goes on without a gap or ends with a reason.

const UI = 'app://local/';
const Count = Type.Object({ count: Type.Integer(), text: Type.String() });
type Count = { count: number; text: string };

interface Client {
  call(name: string, args: object): Promise<{ ok: boolean }>;
  watch(name: string, args: object, onEvent: (value: Count) => void, onEnd: (reason: string) => void): () => void;
}
/**
 * As long as end is undefined, the page takes the stream for open.
 */
interface Watch {
  name: string;
  heard: number[];
  end?: string;
}

/** A page of the user interface and the entries it uses, all delays decided by the seed. */
class Scene {
  readonly random: () => number;
  readonly page: SimulatedPage;
  /** Streams that main holds open. */
  readonly open = new Set<(value: Count) => void>();
  /**
   * Rises by one with each emit, so a stream without a gap has heard consecutive numbers.
   */
  count = 0;
  /**
   * Holds back the answers to test.ask until it is resolved. After that, new calls are answered at
   * once.
   */
  question = Promise.withResolvers<void>();
  client!: Client;
  /** Of the present document. */
  calls = { asked: 0, answered: 0, refused: 0 };
  watches: Watch[] = [];

  constructor(seed: number) {
    this.random = randomFrom(seed);
    this.page = new SimulatedPage(readFileSync(BRIDGE_SCRIPT_ENTRY, 'utf8'), this.random);
    const platform = new EntryRegistry();
    const base = { owner: 'test', args: EmptyArgs, result: Count };
    const stream = (name: string): Entry => ({
      ...base,
      name,
      kind: 'subscribe',
      // The stream starts with the present count as its initial value, so a watch opened after ten
      // emits hears 10 first. Main closes it through close, which also takes it out of the open
      // set.
      open: (_args, _caller, emit) => {
        this.open.add(emit);
        return { initial: this.value(), close: () => void this.open.delete(emit) };
      },
    });
    platform.register([
      { ...base, name: 'test.now', kind: 'read', read: () => this.value() },
      { ...base, name: 'test.ask', kind: 'read', read: () => this.question.promise.then(() => this.value()) },
      stream('test.every'),
      { ...stream('test.latest'), delivery: 'latest' } as Entry,
    ]);
    const access = { onChange: () => () => {} } as never;
    const deps = { platform, cap: new EntryRegistry(), access, confirm: async () => false, warn() {} };
    const { ipc, page } = this.page;
    const dispatcher = new DesktopDispatcher(deps);
    setupBridgeIpc({ ipc, dispatcher, chrome: page, origin: uiOrigin(false, '') });
    // Comes last, because the new document calls and watches at once and needs the dispatcher in
    // place.
    this.reload();
  }

  value(text = ''): Count {
    return { count: this.count, text };
  }

  /** The new document uses its bridge at once. */
  reload(): void {
    this.client = this.page.navigate(UI).platform as Client;
    this.calls = { asked: 0, answered: 0, refused: 0 };
    this.watches = [];
    this.watch('test.every');
    this.call('test.now');
  }

  call(name: string): void {
    // Keeps the counters of the document that asks. After a reload, late answers to the old
    // document go to its old object and do not disturb the new sums.
    const { calls } = this;
    calls.asked++;
    this.client.call(name, {}).then(
      () => calls.answered++,
      () => calls.refused++,
    );
  }

  watch(name: string): void {
    const watch: Watch = { name, heard: [] };
    this.watches.push(watch);
    const onEnd = (reason: string) => {
      watch.end = reason;
    };
    this.client.watch(name, {}, ({ count }) => watch.heard.push(count), onEnd);
  }

  emit(text = ''): void {
    this.count++;
    // Goes through a copy, since an emit may close its stream and so change the set.
    for (const emit of [...this.open]) emit(this.value(text));
  }

  /**
   * Three things must hold: no call is pending, each watch has ended or heard the latest count,
   * and main holds exactly as many streams as the page believes open. The last one finds streams
   * that a former document left behind.
   */
  isSettled(): boolean {
    const { asked, answered, refused } = this.calls;
    const areSettled = this.watches.every(({ heard, end }) => end !== undefined || heard.at(-1) === this.count);
    const open = this.watches.filter(({ end }) => end === undefined).length;
    return answered + refused === asked && areSettled && this.open.size === open;
  }
}

test('under delay, bursts, a frozen page and reloads all calls settle and no stream misses a value', async () => {
  for (let seed = 1; seed <= 40; seed++) {
    const scene = new Scene(seed);
    const acts = [
      () => scene.reload(),
      () => scene.watch('test.every'),
      () => scene.watch('test.latest'),
      () => repeat(20, () => scene.call('test.now')),
      () => repeat(20, () => scene.call('test.ask')),
      () => repeat(20, () => scene.emit()),
      () => {
        scene.page.isFrozen = !scene.page.isFrozen;
      },
    ];
    for (let act = 0; act < 30; act++) {
      acts[Math.floor(scene.random() * acts.length)]!();
      // With 2.5 the function returns false at 2.5, 1.5 and 0.5 and true at -0.5, so acts also
      // fall between a message and its answer.
      let steps = scene.random() * 40;
      await scene.page.run(() => steps-- < 0);
    }
    // A page that stays frozen could never settle, and neither could the calls to test.ask before
    // the question is resolved.
    scene.page.isFrozen = false;
    scene.question.resolve();
    await scene.page.run(() => scene.isSettled());
    assert.equal(scene.calls.refused, 0, `seed ${seed}`);
    for (const { name, heard, end } of scene.watches) {
      assert.equal(end, undefined, `seed ${seed}`);
      // A stream of the latest value may skip some, so for it only the last one counts, which
      // isSettled has checked. Here a first value of 5 and three in all must give 5, 6, 7.
      if (name === 'test.every')
        assert.deepEqual(
          heard,
          [...heard.keys()].map((it) => it + heard[0]!),
          `seed ${seed}`,
        );
    }
  }
});

test('a frozen page that falls too far behind learns that its calls and streams are over, and starts anew', async (t) => {
  t.mock.property(LIMITS, 'backlog', 64_000);
  const scene = new Scene(1);
  await scene.page.run(() => scene.isSettled());
  repeat(3, () => scene.call('test.ask'));
  scene.watch('test.latest');
  await scene.page.run(() => scene.open.size === 2);
  scene.page.isFrozen = true;
  const text = 'x'.repeat(8_000);
  // Ten texts of 8,000 characters make 80,000 for one stream alone, more than the lowered limit of
  // 64,000.
  repeat(10, () => scene.emit(text));
  scene.question.resolve();
  assert.equal(scene.open.size, 0); // nothing more is made for it
  await scene.page.run(() => true);
  scene.page.isFrozen = false;
  await scene.page.run(() => scene.calls.refused === 3 && scene.isSettled());
  assert.deepEqual([...new Set(scene.watches.map(({ end }) => end))], ['closed']);

  scene.watch('test.every');
  scene.call('test.ask');
  await scene.page.run(() => scene.isSettled());
  scene.emit();
  await scene.page.run(() => scene.isSettled());
  // The count stood at 10 after the ten emits, so the new stream starts there and hears 11 next.
  // Still 3 refused: the new call was answered.
  assert.deepEqual([scene.watches.at(-1)?.heard, scene.calls.refused], [[10, 11], 3]);
});

function repeat(times: number, act: () => void): void {
  for (let time = 0; time < times; time++) act();
}

/** The same numbers for the same seed. */
function randomFrom(seed: number): () => number {
  // The seed must not be 0, or the state would stay 0. The products remain far below 2^53 and so
  // exact, and the results lie between 0 and 1 without reaching either, which keeps an index made
  // from them in range.
  let state = seed;
  return () => {
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}
