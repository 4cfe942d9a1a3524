import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Alert, Notifications } from './notifications.ts';

function open({ isSupported = true, isBroken = false } = {}) {
  const shown: Alert[] = [];
  const clock = { now: 0 };
  const port = {
    supported: () => isSupported,
    show(alert: Alert) {
      if (isBroken) throw new Error('no bus');
      shown.push(alert);
    },
    close() {},
  };
  const service = new Notifications(port, () => clock.now);
  return {
    shown,
    clock,
    service,
    show: (appId: string, title = 'Ready', body = '') => service.show(appId, { title, body }),
  };
}

const LIMIT = { code: 'rate_limited', userMessage: 'Desktop notification limit reached. Try again in one minute.' };

test('an app may show five alerts a minute, all together thirty', () => {
  const { show, clock, shown } = open();
  for (let index = 0; index < 5; index++) show('a');
  assert.throws(() => show('a'), LIMIT);
  for (let index = 0; index < 25; index++) show(`b${index % 5}`);
  assert.throws(() => show('c'), LIMIT);
  clock.now = 60_000;
  show('a');
  assert.equal(shown.length, 31);
  assert.deepEqual(shown[0], { appId: 'a', title: 'Ready', body: '', silent: true });
});

test('a failed alert counts', () => {
  const { show } = open({ isBroken: true });
  for (let index = 0; index < 5; index++) {
    assert.throws(() => show('a'), { userMessage: 'The desktop notification could not be submitted.' });
  }
  assert.throws(() => show('a'), LIMIT);
});

for (const { what, title = 'Ready', body = '' } of [
  { what: 'a blank title', title: '  ' },
  { what: 'a title of two lines', title: 'a\nb' },
  { what: 'a title of 300 bytes', title: '日'.repeat(100) },
  { what: 'a text of 9,000 bytes', body: '日'.repeat(1_999) + '日'.repeat(1_001) },
  { what: 'a NUL', body: 'a\0' },
]) {
  test(`${what} is refused`, () => {
    const { show } = open();
    assert.throws(() => show('a', title, body), { code: 'invalid_args' });
  });
}

test('without a notification service, and once closed, alerts are refused', () => {
  assert.throws(() => open({ isSupported: false }).show('a'), {
    userMessage: 'Desktop notifications are not supported.',
  });
  const { show, service } = open();
  show('a', 'Ready', 'two\nlines');
  service.close();
  assert.throws(() => show('a'), { userMessage: 'Desktop notifications are closed.' });
});
