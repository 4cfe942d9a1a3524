/*
 * Checks the texts and statuses that the schedule views show: time rules in words, times in their
 * zone, the outcome of a due time, and the messages for errors and refusals. The expected patterns
 * are in English with a 12-hour clock, so they rely on the default locale of the machine that runs
 * them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RegistryError } from '../../src/shared/sdk/registry-error.ts';
import { cronToWords, deniedText, formatScheduleTime, occurrenceStatus, scheduleErrorText } from './schedule-texts.ts';

/**
 * The patterns use `\s` before AM and PM because `Intl` may put a narrow no-break space there. The
 * strings at the end must come back exactly as given, outer spaces included.
 */
const rules: [cron: string, words: string | RegExp][] = [
  ['30 7 * * *', /^Daily at 7:30\sAM$/],
  ['5 18 * * 1-5', /^Mon–Fri at 6:05\sPM$/],
  [' 0 9 * * 1 ', /^Mon at 9:00\sAM$/],
  ['0 9 * * 7', /^Sun at 9:00\sAM$/],
  ...[
    '60 9 * * *',
    '0 24 * * *',
    ' 0 9 * * * * ',
    '*/15 * * * *',
    '0 9 1 * *',
    '0 9 * * 1,3',
    '0 9 * * 8',
    '0 9 * * x',
  ].map((cron): [string, string] => [cron, cron]),
];

test('a simple time rule is told in words, any other as it is written', () => {
  for (const [cron, words] of rules) {
    if (typeof words === 'string') assert.equal(cronToWords(cron), words);
    else assert.match(cronToWords(cron), words);
  }
});

test('a time is told in its own zone', () => {
  // 23:30 UTC on 1 January is 08:30 on 2 January in Tokyo, so the pattern below looks for the 2.
  const time = Date.UTC(2027, 0, 1, 23, 30);
  assert.equal(formatScheduleTime(null, 'UTC'), '—');
  assert.match(formatScheduleTime(time, 'Asia/Tokyo'), /2.*2027.*GMT\+0?9(:00)? · Asia\/Tokyo$/);
  assert.doesNotMatch(formatScheduleTime(time, 'Asia/Tokyo', true), /2027|GMT|Tokyo/);
});

test('how a due time went', () => {
  const states = [
    occurrenceStatus('pending', undefined),
    occurrenceStatus('skipped', 'completed'),
    occurrenceStatus('started', 'cancelled'),
    occurrenceStatus('started', 'finishing'),
    occurrenceStatus('started', 'gone'),
  ];
  // The second case shows that a skipped time stays 'waiting' even with a completed run, and the
  // last that a run state without a status becomes 'unknown'.
  assert.deepEqual(states, ['queued', 'waiting', 'failed', 'running', 'unknown']);
});

test("a refusal is told in the service's words, where it has any", () => {
  assert.equal(scheduleErrorText(new RegistryError('invalid_args', 'Choose a time.')), 'Choose a time.');
  // Neither has words meant for the user: the first was given only a code, and the second is not a
  // `RegistryError`, so its "socket" stays hidden.
  for (const error of [new RegistryError('denied'), new Error('socket')]) {
    assert.match(scheduleErrorText(error), /^The schedule could not change\./);
  }
});

test('a refused agent may also lack its AI account, a refused script may not', () => {
  const schedule = { appId: 'news', creatorAppId: null, appName: 'News' };
  const agent = { kind: 'harness', profile: 'main', model: 'ai:xai:1/grok' } as const;
  assert.match(deniedText({ ...schedule, target: agent }), /Access settings\. .*AI account .*“Edit schedule”\.$/);
  assert.doesNotMatch(deniedText({ ...schedule, target: { kind: 'script', script: 'main' } }), /AI account/);
});

test('a refused schedule of another app names the right to run scripts, one of its own does not', () => {
  const schedule = { appId: 'news', appName: 'News', target: { kind: 'script', script: 'main' } } as const;
  assert.match(
    deniedText({ ...schedule, creatorAppId: 'chat' }),
    /“Manage schedules” and for “Run scripts” of News\.$/,
  );
  assert.match(deniedText({ ...schedule, creatorAppId: 'news' }), /needs Allow for “Manage schedules” of News\.$/);
});
