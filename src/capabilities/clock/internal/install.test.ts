import assert from 'node:assert/strict';
import { test } from 'node:test';
import { timeIn } from './install.ts';

for (const { zone, at, local, offset } of [
  { zone: 'UTC', at: '2027-01-01T00:05:09.250Z', local: '2027-01-01 00:05:09', offset: 0 },
  { zone: 'Asia/Kathmandu', at: '2027-01-01T18:20:00.000Z', local: '2027-01-02 00:05:00', offset: 345 },
  { zone: 'America/New_York', at: '2027-03-14T06:59:59.999Z', local: '2027-03-14 01:59:59', offset: -300 },
  { zone: 'America/New_York', at: '2027-03-14T07:00:00.000Z', local: '2027-03-14 03:00:00', offset: -240 },
]) {
  test(`${at} in ${zone}`, () => {
    const time = timeIn(zone, new Date(at));
    assert.deepEqual(
      [time.iso, time.epochMs, `${time.localDate} ${time.localTime}`, time.utcOffsetMinutes],
      [at, Date.parse(at), local, offset],
    );
  });
}

test("the desktop's zone is named, an invented one refused", () => {
  assert.equal(timeIn(undefined, new Date()).timeZone, Intl.DateTimeFormat().resolvedOptions().timeZone);
  for (const zone of ['Mars/Olympus', '+05:30', '']) {
    assert.throws(() => timeIn(zone, new Date()), { userMessage: 'Use a valid IANA time zone.' });
  }
});
