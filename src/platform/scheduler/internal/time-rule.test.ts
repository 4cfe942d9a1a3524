/*
 * Pins down how time rules are read, refused and stored. Tables of cases give the next time after
 * a moment and the rules that are refused. Around clock changes, the results of `nextTime` are
 * held against a plain walk through the minutes of the zone. Single tests cover zone names, drafts
 * and the fingerprint.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFingerprint, localMinute, nextTime, normalizeDraft, resolveZone } from './time-rule.ts';

const MINUTE = 60_000;
const refusal = { code: 'invalid_args', userMessage: 'Invalid schedule time rule.' };

/**
 * `after` is in UTC and is itself left out, while `next` is what the zone's clock shows. In the
 * first case 10:15Z is 12:15 in Berlin, which the rule matches, so the answer is 12:30. The leap
 * day case spans eight years because 2100 has no 29 February.
 */
const times: { rule: string; zone?: string; after: string; next: string }[] = [
  { rule: '*/15 * * * *', after: '2026-05-01T10:15:00Z', next: '2026-05-01T12:30' },
  { rule: ' 10/25 8 * * * ', after: '2026-05-01T06:10:00Z', next: '2026-05-01T08:35' },
  { rule: '0 9 * * 1-5', after: '2026-05-01T12:00:00Z', next: '2026-05-04T09:00' },
  { rule: '0 0 13 * 5', after: '2026-05-01T12:00:00Z', next: '2026-05-08T00:00' }, // the 13th, or any Friday
  { rule: '0 0 29 2 *', after: '2096-03-01T12:00:00Z', next: '2104-02-29T00:00' },
  { rule: '0 0 * * *', zone: 'Pacific/Apia', after: '2011-12-29T12:00:00Z', next: '2011-12-31T00:00' }, // no 30th there
];

for (const { rule, zone = 'Europe/Berlin', after, next } of times) {
  test(`${rule} after ${after} in ${zone}`, () => {
    assert.equal(localMinute(nextTime(rule, zone, Date.parse(after)), zone), next);
  });
}

const refused = [
  '0 9 * * 7',
  '0 9 * * 5-7',
  '0 9 * * MON',
  '@daily',
  '0 0 9 * * *',
  '0 9 * *',
  '0 9,,10 * * *',
  '60 * * * *',
  '0 9 L * *',
  '? * * * *',
  '0 0 31 2,4,6,9,11 *', // never
];

for (const rule of refused) {
  test(`${rule} is refused`, () => assert.throws(() => nextTime(rule, 'UTC', 0), refusal));
}

const changes = [
  { zone: 'Europe/Berlin', at: '2026-03-29T01:00Z' },
  { zone: 'Europe/Berlin', at: '2026-10-25T01:00Z' },
  { zone: 'Australia/Lord_Howe', at: '2026-10-03T15:30Z' }, // by half an hour
  { zone: 'Antarctica/Troll', at: '2026-10-25T01:00Z' }, // by two hours
  { zone: 'Africa/Casablanca', at: '2026-02-15T02:00Z' },
  { zone: 'America/Santiago', at: '2026-09-06T04:00Z' }, // at midnight
];

/**
 * `isDue` states each rule again as a test on the local hour and minute, so the expected times do
 * not depend on the rule parser.
 */
const rulesAtChange = [
  { rule: '30 2 * * *', isDue: (minute: string) => minute === '02:30' },
  { rule: '0 0 * * *', isDue: (minute: string) => minute === '00:00' },
  { rule: '*/20 0-3 * * *', isDue: (minute: string) => /^0[0-3]:[024]0$/.test(minute) },
];

for (const { zone, at } of changes) {
  test(`each minute that clocks in ${zone} show around ${at} counts once`, () => {
    // 1,500 minutes are 25 hours, so the window holds at least a full day on both sides of the
    // change.
    const start = Date.parse(at) - 1_500 * MINUTE;
    const minutes = Array.from({ length: 3_000 }, (_, index) => localMinute(start + index * MINUTE, zone));
    const end = start + minutes.length * MINUTE;
    for (const { rule, isDue } of rulesAtChange) {
      const found = new Set<string>();
      // Begins one millisecond early because `nextTime` leaves out its starting moment, and
      // `start` itself may be due.
      for (let next = nextTime(rule, zone, start - 1); next < end; next = nextTime(rule, zone, next)) {
        found.add(localMinute(next, zone));
      }
      // Sets drop a local minute that comes twice: in Berlin on 25 October, 02:30 is both 00:30Z
      // and 01:30Z but counts once. They keep insertion order, so the order is compared too.
      assert.deepEqual([...found], [...new Set(minutes.filter((minute) => isDue(minute.slice(11))))], rule);
    }
  });
}

test('zones are stored by their own names', () => {
  assert.equal(resolveZone('europe/berlin'), 'Europe/Berlin');
  assert.equal(resolveZone('local', 'Asia/Tokyo'), 'Asia/Tokyo');
  assert.equal(resolveZone('local'), Intl.DateTimeFormat().resolvedOptions().timeZone);
  assert.throws(() => resolveZone('Mars/Olympus'), refusal);
});

test('a draft is stored with its name trimmed and its rule as written', () => {
  const target = { kind: 'script' as const, script: 'collect', input: {} };
  const draft = {
    appId: 'a',
    definitionRevision: 'r',
    name: ' Daily ',
    cron: ' 0 9 * * * ',
    timeZone: 'local',
    target,
  };
  assert.deepEqual(normalizeDraft(draft, 0, 'UTC'), { ...draft, name: 'Daily', timeZone: 'UTC' });
  assert.throws(() => normalizeDraft({ ...draft, name: ' ' }, 0), { userMessage: 'Enter a schedule name.' });
});

test('the fingerprint that is stored stays the same', () => {
  // Written out and not computed, so that a change to the JSON form or the hash fails here.
  const fingerprint = '43258cff783fe7036d8a43033f830adfc60ec037382473548ac742b888292777';
  assert.equal(createFingerprint({ b: 2, a: 1 }), fingerprint);
});
