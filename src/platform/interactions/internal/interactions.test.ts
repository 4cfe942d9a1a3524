import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { InteractionReply, PendingInteraction } from '../../../shared/sdk/index.ts';
import type { Connection } from '../../db/index.ts';
import { INTERACTIONS_SCHEMA } from '../testing.ts';
import { interactionEntries } from './entries.ts';
import { InteractionService } from './interaction-service.ts';
import { shownArgs } from './shown-args.ts';

const MINUTE = 60_000;
const approval = {
  toolCallId: '1',
  name: 'send',
  args: {},
  actionId: 'mail.send',
  connectionId: 'mail:1',
  actionLabel: 'Send mail to Ann',
  connectionName: 'Work',
  summary: 'Sends one mail.',
};
const question = { question: 'Which one?', fieldLabel: '', pii: false };

let db: Connection;
let statements: string[];
let service: InteractionService;
let isLive: boolean;
beforeEach(() => {
  mock.timers.reset();
  mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1_000_000 });
  statements = [];
  db = new Database(':memory:', { verbose: (sql) => statements.push(String(sql)) });
  db.exec(INTERACTIONS_SCHEMA);
  isLive = true;
  service = start();
});

const start = (now?: () => number) =>
  new InteractionService(db, {
    ...(now && { now }),
    key: Buffer.alloc(32, 1),
    redact: (text) => text.replaceAll('Ann', '__PII_NAME__'),
    live: () => isLive,
  });
const reply = (rest: Partial<InteractionReply>): InteractionReply => ({
  interactionId: service.pending()[0]!.id,
  requestKey: 'a',
  ...rest,
});

test('an approval is shown without private values, and the first answer decides', async () => {
  const outcome = service.forRun('app', 'run').approve(approval);
  const [view] = service.pending('app', 'run');
  assert.equal(view?.title, 'Send mail to __PII_NAME__');
  assert.deepEqual(view?.execution, { kind: 'harness', runId: 'run' });
  const yes = reply({ decision: 'approved' });
  assert.throws(() => service.resolve(yes, 'app'), { code: 'unauthorized' });
  assert.throws(() => service.resolve({ ...yes, answer: 'x' }), { code: 'invalid_args' });
  assert.deepEqual(service.resolve(yes), { state: 'answered' });
  assert.deepEqual(service.resolve(yes), { state: 'answered' }, 'a repeat changes nothing');
  assert.throws(() => service.resolve({ ...yes, decision: 'denied' }), { code: 'invalid_args' });
  assert.throws(() => service.resolve({ ...yes, requestKey: 'b' }), { code: 'invalid_args' });
  assert.equal(await outcome, 'approved');
  assert.deepEqual(service.pending(), []);
});

test('only the owner reads what a call is about, without private values', async () => {
  const asked = service.forRun('app', 'run').ask({ ...question, pii: true });
  service.resolve(reply({ answer: 'Rex' }));
  await asked;
  const args = { path: '/ann.md', text: 'Ann and "Rex"', rows: [{ by: 'Ann' }], long: 'x'.repeat(20_000) };
  const { approve } = service.forRun('app', 'run');
  const url = 'https://www.bank.example:sign-in@a.example/';
  for (const each of [args, { path: '/two\u202efdp.exe' }, { url }]) void approve({ ...approval, args: each });
  const [pending] = interactionEntries(service);
  assert.ok(pending?.kind === 'subscribe');
  const { initial } = pending.open({}, { kind: 'ui', appId: null }, assert.fail);
  const { interactions } = initial as { interactions: PendingInteraction[] };
  const [path, text, rows, long] = interactions[0]!.call!.args;
  assert.equal(path?.text, '/ann.md');
  assert.deepEqual(interactions[1]?.call, { name: 'send', args: [{ name: 'path', text: '/two\\u202efdp.exe' }] });
  assert.deepEqual(interactions[2]?.call?.args, [{ name: 'url', text: 'https://a.example/' }]);
  assert.match(text!.text, /^__PII_NAME__ and "__PII_ANSWER_\w+__"$/);
  assert.deepEqual(JSON.parse(rows!.text), [{ by: '__PII_NAME__' }]);
  assert.match(long!.text, /^x{16384}\n\[Truncated\]$/);
  assert.ok(!('call' in service.pending()[0]!));
  assert.ok(!db.prepare('SELECT display FROM app_interactions').pluck().all().join().includes('/ann.md'));
});

test('a blank answer leaves the question open for a better one', async () => {
  const outcome = service.forRun('app', 'run').ask({ ...question, options: ['Ann', 'Bo'] });
  assert.deepEqual(service.pending()[0]?.options, ['__PII_NAME__', 'Bo']);
  assert.throws(() => service.resolve(reply({ answer: ' \n' })), { code: 'invalid_args' });
  assert.throws(() => service.resolve(reply({ answer: 'x' }), 'other'), { code: 'not_found' });
  service.resolve(reply({ answer: 'Ann' }), 'app');
  assert.deepEqual(await outcome, { state: 'answered', answer: '__PII_NAME__', pii: false });
});

async function answer(text: string): Promise<string> {
  const outcome = service.forRun('app', 'run').ask({ ...question, pii: true });
  service.resolve(reply({ answer: text, requestKey: text }));
  const answered = await outcome;
  assert.ok(answered.state === 'answered' && answered.pii);
  assert.match(answered.answer, /^__PII_ANSWER_[0-9a-f]{32}__$/);
  return answered.answer;
}

test('a private answer reaches the run as a token, and later texts hide it', async () => {
  const [bo, mia, miaMoe] = [await answer('Bo'), await answer('Mia'), await answer('Mia Moe')];
  const text = `Bo, Boat of Mia Moe and Mia: __PII_Bo_1__ ${bo} __PII_NAME___Mia___PII_CITY__.pdf`;
  const redacted = `${bo}, Boat of ${miaMoe} and ${mia}: __PII_Bo_1__ ${bo} __PII_NAME___${mia}___PII_CITY__.pdf`;
  assert.equal(service.redact(text), redacted);
  assert.equal(service.restore(redacted), text.replace(bo, 'Bo'));

  const [ann, miaAnn] = [await answer('Ann'), await answer('Mia Ann')];
  const ofProfile = '__PII_NAME__, Mia __PII_NAME__'; // "Ann" stands in the profile
  assert.equal(service.redact(ofProfile), `__PII_NAME__, ${miaAnn}`);
  assert.equal(service.restore(`${ann}, ${miaAnn}`), 'Ann, Mia Ann');

  const last = await answer('Zoe');
  db.close(); // what fails during the shutdown is still logged without private values
  assert.equal(service.redact(`${text} Zoe`), `${redacted} ${last}`);
});

const words = {
  ...{ Yes: 'Yes', 2: '2', 12: '12', A: 'A', May: 'may', Single: 'single', 4155550: '41555501' },
  // They would come back as links that lead elsewhere.
  ...{ '1234 5678 9012': 'https://a.example/orders/123456789012', 'Ann-Lee': 'https://a.example/ann-lee' },
};
for (const [typed, word] of Object.entries(words)) {
  test(`a private "${typed}" comes back, and leaves "${word}" to everybody`, async () => {
    const token = await answer(typed);
    assert.equal(service.redact(`${word}, go on`), `${word}, go on`);
    assert.equal(service.restore(token), typed);
  });
}

const spellings = [
  { name: 'with blanks around it', typed: ' Rex ', text: 'Rex' },
  { name: 'with another apostrophe', typed: "Moira O'Dea", text: 'Moira O’Dea' },
  { name: 'with an accent of its own', typed: 'Zoe\u0308', text: 'Zoë' },
  { name: 'over two lines', typed: 'Elm Street 5', text: 'Elm\nStreet 5' },
  { name: 'in a file name of a Mac', typed: 'Zoë', text: 'Zoe\u0308' },
  { name: 'without dashes', typed: '078051120', text: '078‑05‑1120' },
  { name: 'without the signs of a phone number', typed: '4155550199', text: '(415) 555-0199' },
  { name: 'with spaces in a phone number', typed: '+1 415 555 0199', text: '+14155550199' },
  {
    name: 'without the groups of an account number',
    typed: 'DE89370400440532013000',
    text: 'DE89 3704 0044 0532 0130 00',
  },
  { name: 'without capitals', typed: 'Garcia', text: 'GARCIA' },
  { name: 'with capitals', typed: 'Maria Garcia', text: 'maria garcia' },
  { name: 'with a value of the profile and a dash', typed: 'Mia–Ann', text: 'Mia-__PII_NAME__' },
];
for (const { name, typed, text } of spellings) {
  test(`a private answer is hidden when it was typed ${name}, and comes back as typed`, async () => {
    const token = await answer(typed);
    assert.equal(service.redact(`“To ${text}.”`), `“To ${token}.”`);
    assert.equal(service.restore(token), typed);
  });
}

test('a private number is hidden in what a form has sent, and beside an address', async () => {
  const token = await answer('4111 1111 1111 1111');
  const texts = [
    'https://a.example/?card=',
    'https://a.example/,',
    'ann@example.com\xa0',
    '邮箱：ann@example.com，卡：',
  ];
  for (const before of texts) {
    assert.equal(service.redact(`${before}4111+1111+1111+1111`), before + token);
  }
});

test('private answers are read once, and again after they have changed', async () => {
  const rex = await answer('Rex');
  assert.equal(service.redact('Rex'), rex);
  statements = [];
  for (const text of ['Rex', 'Rex and __PII_NAME__']) service.redact(text);
  service.restore(rex);
  assert.deepEqual(
    statements.filter((sql) => /\bvalue\b/.test(sql)),
    [],
  );

  db.exec('BEGIN');
  await answer('Mia').finally(() => db.exec('ROLLBACK'));
  assert.equal(service.redact('Rex, Mia'), `${rex}, Mia`);
  db.exec('DELETE FROM interaction_private_values');
  assert.equal(service.redact('Rex'), 'Rex');
});

const expiries = [
  { name: 'after ten minutes', deadline: undefined, ms: 10 * MINUTE },
  { name: 'at the deadline of its run', deadline: 1_000_000 + 3 * MINUTE, ms: 3 * MINUTE },
  { name: 'at once after a deadline that is over', deadline: 1, ms: 1 },
];
for (const { name, deadline, ms } of expiries) {
  test(`nobody answers: it expires ${name}`, async () => {
    const outcome = service.forRun('app', 'run', 'script', deadline).approve(approval);
    mock.timers.tick(ms - 1);
    const waiting = db.prepare("SELECT count(*) FROM app_interactions WHERE state = 'pending'").pluck().get();
    assert.equal(waiting, 1);
    mock.timers.tick(1);
    assert.equal(await outcome, 'expired');
  });
}

test('it expires although the clock lags behind its timer', async () => {
  service = start(() => 1_000_000);
  const outcome = service.forRun('app', 'run').approve(approval);
  mock.timers.tick(10 * MINUTE);
  assert.deepEqual(service.pending(), []);
  assert.equal(await outcome, 'expired');
});

test('a question that expired while the computer slept is gone as soon as it wakes', async () => {
  let now = 1_000_000;
  service = start(() => now);
  const outcome = service.forRun('app', 'run').approve(approval);
  const [shown] = interactionEntries(service);
  assert.ok(shown?.kind === 'subscribe');
  const lists: unknown[] = [];
  shown.open({}, { kind: 'ui', appId: null }, (list: () => unknown) => lists.push(list()));
  now += 10 * MINUTE; // no timer has run
  service.expire();
  assert.deepEqual(lists, [{ interactions: [] }]);
  assert.equal(await outcome, 'expired');
});

test('every run hears that its question is over, also when the disk is full', async () => {
  const outcomes = [1, 2].map(() => service.forRun('app', 'run').approve(approval));
  db.exec("CREATE TRIGGER full BEFORE UPDATE ON app_interactions BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  assert.throws(() => service.close(), { message: 'disk full' });
  assert.deepEqual(service.pending(), []);
  assert.deepEqual(await Promise.all(outcomes), ['cancelled', 'cancelled']);
});

test('a run that ends takes its questions along', async () => {
  const stop = new AbortController();
  const aborted = service.forRun('app', 'run').ask(question, stop.signal);
  const cancelled = service.forRun('app', 'run').approve(approval);
  const other = service.forRun('app', 'other').approve(approval);
  stop.abort();
  assert.deepEqual(await aborted, { state: 'cancelled' });
  service.cancelRun('app', 'run');
  assert.equal(await cancelled, 'cancelled');
  assert.equal(service.pending().length, 1);
  db.exec('DELETE FROM app_interactions');
  service.close();
  assert.equal(await other, 'cancelled', 'also when its row is gone');
  isLive = false;
  assert.equal(await service.forRun('app', 'run').approve(approval), 'cancelled');
  assert.equal(db.prepare('SELECT count(*) FROM app_interactions').pluck().get(), 0);
});

test('an answer to a run that is over is refused', async () => {
  const outcome = service.forRun('app', 'run').approve(approval);
  const yes = reply({ decision: 'approved' });
  isLive = false;
  assert.throws(() => service.resolve(yes), { code: 'invalid_args' });
  assert.equal(await outcome, 'cancelled');
});

test('after a restart nothing waits any more', () => {
  void service.forRun('app', 'run').approve(approval);
  assert.deepEqual(start().pending(), []);
});

test('of a large file only the beginning is searched for private values, and none is shown in part', () => {
  let searched = 0;
  const redact = (text: string) => {
    searched += text.length;
    return text.replaceAll('Bob "Bee" Ray', '__PII_NAME__');
  };
  const names = 'Bob \\"Bee\\" Ray, '.repeat(200_000);
  for (let shift = 0; shift < 20; shift++) {
    const [content] = shownArgs({ content: `{"${'-'.repeat(shift)}": "${names}"}` }, redact);
    assert.doesNotMatch(content!.text, /Bob|Bee|Ray/);
    assert.match(content!.text, /__PII_NAME__, .*\n\[Truncated\]$/);
  }
  assert.ok(searched < 20 * 1_000_000);
});

test('the approval of one call lives only while the call waits', async () => {
  const call = { actionLabel: 'Read', summary: '', connectionName: 'Work' };
  const ask = (signal = new AbortController().signal) => service.approveCall('app', call, signal, 1_000_000 + MINUTE);
  const allowed = ask();
  const yes = reply({ decision: 'approved' });
  assert.throws(() => service.resolve(yes, 'app'), { code: 'unauthorized' });
  service.resolve(yes);
  assert.equal(await allowed, true);
  assert.throws(() => service.resolve(yes), { code: 'not_found' });

  const ended = new AbortController();
  const [aborted, late, closed] = [ask(ended.signal), ask(), ask()];
  ended.abort();
  service.resolve(reply({ decision: 'denied' }));
  service.close();
  assert.deepEqual(await Promise.all([aborted, late, closed]), [false, false, false]);
  assert.equal(db.prepare('SELECT count(*) FROM app_interactions').pluck().get(), 0);
});

test('only the owner sees and answers through the entries', () => {
  const [pending, resolve] = interactionEntries(service);
  assert.ok(pending?.kind === 'subscribe' && resolve?.kind === 'mutate');
  const lists: number[] = [];
  const emit = (make: unknown) => lists.push((make as () => { interactions: unknown[] })().interactions.length);
  assert.throws(() => pending.open({}, { kind: 'ui', appId: 'app' }, emit), { code: 'unauthorized' });
  void service.forRun('app', 'run').approve(approval);
  const stream = pending.open({}, { kind: 'ui', appId: null }, emit);
  assert.equal((stream.initial as { interactions: unknown[] }).interactions.length, 1);
  resolve.run(reply({ decision: 'denied' }), { kind: 'ui', appId: null }, 'id');
  stream.close();
  void service.forRun('app', 'run').approve(approval);
  assert.deepEqual(lists, [0]);
});
