import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { RemoteAccessStatus, RemoteStatusError } from '../../../../../shared/platform-contracts/remote-access.ts';
import { AccountError } from '../../../../zivra-account/index.ts';
import { PlayedDesktop } from './testing-remote-access.ts';

/**
 * Letting this much time pass on the played clock is enough for the service to notice that the
 * keyring was locked or opened.
 */
const CHECK_MS = 5_000;

test('a user signs in, and the desktop is registered, connected and signed out of the account', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  assert.deepEqual(desktop.calls, ['turn on?', 'mail', 'register', 'sign out']);
  const shown = desktop.statuses.map(({ state, signIn, error }) => [state, signIn, error].filter(Boolean).join(' '));
  const steps = ['signing_in', 'signing_in check_email', 'connecting', 'connected'];
  // Repeats that follow each other are dropped, since a status may be sent again without a change
  // in these three fields: connecting, connecting, connected counts as connecting, connected.
  assert.deepEqual(
    shown.filter((it, index) => it !== shown[index - 1]),
    steps,
  );
  assert.deepEqual(desktop.connectors.child.heard(), ['config', 'pins', 'connect']);

  desktop.service.turnOff();
  assert.equal(desktop.status.state, 'disabled');
  assert.ok(desktop.connectors.child.isKilled);
  // Turning off keeps the binding and the secrets, so signing in again only asks for consent. The
  // slice skips the four calls of the first sign-in, and neither mail nor registration may follow
  // them.
  await desktop.service.signIn('ada@example.com');
  await desktop.connect();
  assert.equal(desktop.status.state, 'connected');
  assert.deepEqual(desktop.calls.slice(4), ['turn on?']);
});

/** Where a sign-in can wait. */
type Step = 'confirmEnable' | 'signIn' | 'openLink' | 'registerDesktop';
/**
 * `signsOut` says whether the abandoned sign-in must still sign out of the account. At
 * `confirmEnable` no mail has been asked for yet, so there is nothing to sign out of.
 */
const moments: { step: Step; signsOut: boolean }[] = [
  { step: 'confirmEnable', signsOut: false },
  { step: 'signIn', signsOut: true },
  { step: 'openLink', signsOut: false },
  { step: 'registerDesktop', signsOut: true },
];
/**
 * Each of the four steps meets each of the three breaks, which makes twelve tests.
 */
const breaks = ['cancelSignIn', 'forget', 'shutdown'] as const;

for (const { step, signsOut } of moments) {
  for (const how of breaks) {
    test(`${how} while a sign-in waits in ${step} leaves nothing of it`, async (t) => {
      const desktop = new PlayedDesktop(t);
      const held = Promise.withResolvers<unknown>();
      // The original answer is taken out before it is replaced; looked up later, the replacement
      // would call itself.
      const { [step]: answer } = desktop.answers;
      desktop.answers[step] = async () => {
        await held.promise;
        return answer() as never;
      };
      const signingIn = desktop.service.signIn('ada@example.com');
      // Gives the sign-in a turn to reach the held step, so that the break falls in the middle of
      // it and not before.
      await settled();
      desktop.service[how]();
      // A closed database throws when used, so a sign-in that went on to store something after the
      // shutdown would fail here.
      if (how === 'shutdown') desktop.db.close();
      // The answer arrives only after the break. The service has to notice on its own that the
      // step no longer counts.
      held.resolve(undefined);
      await signingIn;
      await settled();
      const { state, error } = desktop.service.status();
      assert.deepEqual({ state, error }, { state: 'off', error: null });
      assert.equal(desktop.hasSecrets, false);
      assert.equal(desktop.connectors.started.length, 0);
      assert.equal(desktop.calls.includes('sign out'), signsOut);
    });
  }
}

/**
 * A user who declines, or a question that cannot be put, ends the sign-in without an error. Later
 * failures must be told apart: a known account error has its own code, such as `timeout` becoming
 * `sign_in_timeout`, and an unknown one falls back to the code of its stage.
 */
const failures: { name: string; answers?: Partial<PlayedDesktop['answers']>; error: RemoteStatusError | null }[] = [
  { name: 'the user does not want it', answers: { confirmEnable: async () => false }, error: null },
  { name: 'the question fails', answers: { confirmEnable: () => Promise.reject(new Error()) }, error: null },
  {
    name: 'the address is none',
    answers: { signIn: () => Promise.reject(new AccountError('invalid_email')) },
    error: 'invalid_email',
  },
  {
    name: 'the service does not run',
    answers: { signIn: () => Promise.reject(new Error('ended')) },
    error: 'sign_in_failed',
  },
  {
    name: 'nobody opens the link',
    answers: { openLink: () => Promise.reject(new AccountError('timeout')) },
    error: 'sign_in_timeout',
  },
  {
    name: 'the cloud refuses',
    answers: { registerDesktop: () => Promise.reject(new Error()) },
    error: 'registration_failed',
  },
];

for (const { name, answers, error } of failures) {
  test(`a sign-in ends where ${name}`, async (t) => {
    const desktop = new PlayedDesktop(t);
    Object.assign(desktop.answers, answers);
    await desktop.service.signIn('ada@example.com');
    const { state, error: shown, signIn } = desktop.status;
    assert.deepEqual({ state, shown, signIn }, { state: 'off', shown: error, signIn: null });
    assert.equal(desktop.connectors.started.length, 0);
  });
}

test('a sign-in needs a keyring that is open, from its start to its end', async (t) => {
  const desktop = new PlayedDesktop(t);
  desktop.answers.registerDesktop = async () => {
    desktop.secrets.state = 'locked';
  };
  // In the first round the keyring locks during registration, so all four calls happen, the
  // sign-out included, before the error shows. In the second it is locked from the start, and the
  // user is not even asked. The splice empties the list between the rounds.
  for (const calls of [['turn on?', 'mail', 'register', 'sign out'], []]) {
    await desktop.service.signIn('ada@example.com');
    assert.deepEqual([desktop.status.state, desktop.status.error], ['off', 'vault_unavailable']);
    assert.deepEqual(desktop.calls.splice(0), calls);
  }
});

test('a double click asks once', async (t) => {
  const desktop = new PlayedDesktop(t);
  // Both calls start before either can be answered, so the second has to find the first one under
  // way. Otherwise the list would hold each call twice.
  await Promise.all([desktop.service.signIn('ada@example.com'), desktop.service.signIn('ada@example.com')]);
  assert.deepEqual(desktop.calls, ['turn on?', 'mail', 'register', 'sign out']);
  assert.equal(desktop.status.state, 'connecting');
});

test('turning on again needs the old keys, and what the question was about', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  desktop.service.turnOff();
  const answer = Promise.withResolvers<boolean>();
  desktop.answers.confirmEnable = () => answer.promise;
  const turningOn = desktop.service.turnOn();
  // The keyring locks while the question is still open. A check made only before asking would miss
  // this, so the keys must be looked at after the yes.
  desktop.secrets.state = 'locked';
  answer.resolve(true);
  await turningOn;
  assert.deepEqual([desktop.status.state, desktop.status.error], ['disabled', 'vault_unavailable']);

  desktop.secrets.state = 'available';
  desktop.answers.confirmEnable = async () => {
    // Here the yes arrives for a desktop that was forgotten while the question stood. It must not
    // turn anything on, so the one connector counted below is still that of the first `turnOn`.
    desktop.service.forget();
    return true;
  };
  await desktop.service.turnOn();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['off', null]);
  assert.equal(desktop.connectors.started.length, 1);
  assert.equal(desktop.hasSecrets, false);
});

test('a phone pairs, is served, and closes by itself what told of its approval', async (t) => {
  const desktop = new PlayedDesktop(t);
  // Before remote access is on, pairing reports `pairing_failed`. After the crash further down,
  // the same command reports `pairing_offline`, because the desktop is on but has no connection.
  await desktop.service.startPairing();
  assert.equal(desktop.status.error, 'pairing_failed');
  await desktop.turnOn();
  const phone = await desktop.pair();
  assert.equal(desktop.status.pairing?.phase, 'approved');
  phone.confirm();
  await phone.connect();
  const [shown] = desktop.status.phones;
  assert.deepEqual([shown?.id, shown?.connected, shown?.setup], [phone.fingerprint, true, 'complete']);
  assert.equal(desktop.status.pairing, null);
  desktop.connectors.child.crash();
  await desktop.service.startPairing();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['reconnecting', 'pairing_offline']);
  assert.equal(desktop.status.phones[0]?.connected, false);
});

/**
 * Ways in which the service of a connected phone can end, with the status that must remain. A
 * failed write differs by command: `removePhone` and `turnOff` throw and show `not_saved`, while
 * `forget` returns and shows `forget_failed`.
 */
const endings: {
  name: string;
  end(desktop: PlayedDesktop, fingerprint: string): void;
  state: RemoteAccessStatus['state'];
  error?: RemoteStatusError;
}[] = [
  { name: 'removed', end: (it, phone) => it.service.removePhone(phone), state: 'connected' },
  { name: 'turned off', end: (it) => it.service.turnOff(), state: 'disabled' },
  {
    name: 'removed while the disk is full',
    end(it, phone) {
      // With `query_only` SQLite refuses writes but still reads, which plays a full disk. The
      // phone must be cut off even though its removal could not be stored.
      it.db.pragma('query_only = 1');
      assert.throws(() => it.service.removePhone(phone));
    },
    ...{ state: 'error', error: 'not_saved' },
  },
  {
    name: 'turned off while the disk is full',
    end(it) {
      it.db.pragma('query_only = 1');
      assert.throws(() => it.service.turnOff());
    },
    ...{ state: 'error', error: 'not_saved' },
  },
  {
    name: 'forgotten while the disk is full',
    end(it) {
      it.db.pragma('query_only = 1');
      it.service.forget();
    },
    ...{ state: 'error', error: 'forget_failed' },
  },
  { name: 'forgotten with everything', end: (it) => it.service.resetAll(), state: 'off' },
  {
    name: 'cut off by a locked keyring',
    end(it) {
      it.secrets.state = 'locked';
      it.clock.pass(CHECK_MS);
    },
    state: 'error',
    error: 'vault_unavailable',
  },
  { name: 'cut off by sleep', end: (it) => it.service.suspend(), state: 'reconnecting' },
  {
    name: 'left by a program that quits',
    end(it) {
      it.service.shutdown();
      it.db.close();
    },
    state: 'connected', // nobody hears of it any more
  },
];

for (const { name, end, state, error = null } of endings) {
  test(`a phone that is ${name} gets nothing more`, async (t) => {
    const desktop = new PlayedDesktop(t);
    await desktop.turnOn();
    const phone = await desktop.pair();
    phone.confirm();
    await phone.connect();
    const [child] = desktop.connectors.started;
    assert.equal(child?.heard().filter((it) => it === 'send').length, 4); // pending, approved, ready and the first value

    end(desktop, phone.fingerprint);
    const heard = desktop.statuses.length;
    // Only these two endings leave the service ready: removal concerns one phone, and sleep is a
    // pause. In the others remote access is off, failed or shut down.
    assert.equal(desktop.service.ready(), ['removed', 'cut off by sleep'].includes(name));
    // The phone left a read unanswered and a stream open. Both deliver after the end, and neither
    // value may reach the phone.
    desktop.reads[0]!.resolve({ text: 'late' });
    desktop.streams[0]!.emit({ text: 'late' });
    await settled();
    await phone.connect();
    // Twenty checks, 100 seconds on the played clock, give a wrongly kept timer or reconnect time
    // to show itself.
    desktop.clock.pass(20 * CHECK_MS);
    await settled();
    assert.ok(desktop.streams[0]!.isClosed);
    // Still the one read from before the end: the phone's new attempt to connect must not cause
    // another.
    assert.equal(desktop.reads.length, 1);
    // The four messages counted earlier are no longer in `posted`, so this covers only what was
    // sent after the end. A removed phone is told that it is refused, as the connection itself
    // lives on; in the other cases there is silence.
    const answers = child!.posted.filter(({ t }) => t === 'send').map((it) => 'message' in it && it.message);
    const isRefused = { v: 1, type: 'session.reject', reason: 'unauthorized', supportedMajor: 2 };
    assert.deepEqual(answers, name === 'removed' ? [isRefused] : []);
    assert.deepEqual([desktop.status.state, desktop.status.error], [state, error]);
    if (name.includes('quits')) assert.equal(desktop.statuses.length, heard);
  });
}

const refusals: {
  name: string;
  change(desktop: PlayedDesktop, phone: string): void;
  state: 'connected' | 'disabled';
}[] = [
  { name: 'a removed phone', change: (it, phone) => it.service.removePhone(phone), state: 'connected' },
  { name: 'every phone', change: (it) => it.service.turnOff(), state: 'disabled' },
];

for (const { name, change, state } of refusals) {
  test(`after a full disk, Retry keeps ${name} out`, async (t) => {
    const desktop = new PlayedDesktop(t);
    await desktop.turnOn();
    const phone = await desktop.pair();
    phone.confirm();
    await settled();
    desktop.db.pragma('query_only = 1');
    assert.throws(() => change(desktop, phone.fingerprint));
    // Retry first has to store the change that failed. While the disk is still full it throws as
    // well, and no connector may start, or the phone could get back in.
    assert.throws(() => desktop.service.retry());
    assert.deepEqual([desktop.status.state, desktop.status.error], ['error', 'not_saved']);
    assert.equal(desktop.connectors.started.length, 1);

    desktop.db.pragma('query_only = 0');
    desktop.service.retry();
    if (state === 'connected') await desktop.connect();
    assert.deepEqual([desktop.status.state, desktop.status.error], [state, null]);
    // The two cases end differently: a removed phone is no longer paired, whereas turning off
    // keeps the pairing and only stops the service.
    assert.equal(desktop.service.isPaired(phone.fingerprint), state === 'disabled');
  });
}

test('the cloud hears of what was removed here, unless it never knew the phone', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  const known = await desktop.pair();
  known.confirm();
  await settled();
  desktop.service.removePhone(known.fingerprint);
  // Removal works here at once, while the entry stays listed as pending until the cloud has
  // confirmed it. A turn later the revocation is through and the list is empty.
  assert.equal(desktop.status.phones[0]?.cloudRemoval, 'pending');
  await settled();
  assert.deepEqual(desktop.status.phones, []);
  assert.deepEqual(desktop.calls.splice(0).slice(-2), ['pair?', 'revoke']);

  // A grant that comes only after the removal.
  const held = Promise.withResolvers<void>();
  // The cloud has not yet answered the activation when the phone is removed. Once the grant does
  // come, it has to be revoked, and exactly once.
  desktop.answers.activate = () => held.promise;
  const late = await desktop.pair();
  late.confirm();
  await settled();
  desktop.service.removePhone(late.fingerprint);
  held.resolve();
  await settled();
  assert.deepEqual(desktop.calls, ['pair?', 'revoke']);
});

test('a phone that pairs again with another key leaves nothing of its old one in the list', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  const old = await desktop.pair();
  old.confirm();
  await settled();
  // The same phone id with a new key gives a second entry, since phones are listed by fingerprint.
  // The old key counts as removed at once and disappears when its removal is done.
  const renewed = await desktop.pair(old.id);
  assert.deepEqual(
    desktop.status.phones.map(({ status, cloudRemoval }) => [status, cloudRemoval]),
    [
      ['removed', 'pending'],
      ['active', 'none'],
    ],
  );
  renewed.confirm();
  await settled();
  assert.deepEqual(
    desktop.status.phones.map(({ id }) => id),
    [renewed.fingerprint],
  );
});

test('a desktop that was left on connects at the next start, or says what is missing', async (t) => {
  const desktop = new PlayedDesktop(t);
  // On a desktop that was never turned on, starting and retrying do nothing and report no error.
  desktop.service.startIfReady();
  desktop.service.retry();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['off', null]);
  await desktop.turnOn();
  // Stopping the connector leaves remote access enabled in the database, which is how the next
  // start of the program finds it.
  desktop.service.stopConnector();
  desktop.secrets.state = 'locked';
  desktop.service.startIfReady();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['error', 'vault_unavailable']);
  desktop.service.retry();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['error', 'vault_unavailable']);
  desktop.secrets.state = 'available';
  desktop.service.retry();
  await desktop.connect();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['connected', null]);
  // This close ends in an error instead of a reconnect, so the connection stays down until the
  // user retries.
  desktop.connectors.child.say({ t: 'relay.closed', code: 4002, status: 0 });
  assert.deepEqual([desktop.status.state, desktop.status.error], ['error', 'replaced']);
  desktop.service.retry();
  await desktop.connect();
  assert.equal(desktop.status.state, 'connected');
  // The first connector came with `turnOn` and the second with the retry after the keyring opened.
  // The retry after `replaced` uses the one that is still running.
  assert.equal(desktop.connectors.started.length, 2);
});

test('after the computer has woken, the connection waits until the keyring is open', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  desktop.service.suspend();
  // Three checks pass with an open keyring, and still the last order is to disconnect: nothing may
  // reconnect before `resume`.
  desktop.clock.pass(3 * CHECK_MS); // the computer falls asleep in the middle of a minute, and all is ready
  assert.equal(desktop.connectors.child.heard().at(-1), 'disconnect');
  desktop.secrets.state = 'locked';
  desktop.clock.pass(CHECK_MS);
  desktop.service.resume();
  // Waking shows no error yet. Only the next check finds the keyring locked, and even then the
  // state stays `reconnecting`, so that a later check can go on without a retry by the user.
  assert.deepEqual([desktop.status.state, desktop.status.error], ['reconnecting', null]);
  desktop.clock.pass(CHECK_MS);
  assert.deepEqual([desktop.status.state, desktop.status.error], ['reconnecting', 'vault_unavailable']);
  desktop.secrets.state = 'available';
  desktop.clock.pass(CHECK_MS);
  await desktop.connect();
  assert.deepEqual([desktop.status.state, desktop.status.error], ['connected', null]);
  assert.equal(desktop.connectors.started.length, 1);
});

test('a listener that fails keeps nothing on', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  // The listener now throws on every status. Turning off must succeed all the same, and the log
  // names only the kind of error, not its message.
  desktop.statuses.push = () => {
    throw new Error('disk full');
  };
  desktop.service.turnOff();
  assert.equal(desktop.service.status().state, 'disabled');
  assert.ok(desktop.logged.includes('remote access status not heard: Error'));
});

test('another account than the one that the desktop is bound to turns it off', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  // Rebinding the stored row to a random account makes the next sign-in, with its unchanged
  // account, the foreign one.
  desktop.db.prepare('UPDATE remote_access_state SET account_id = ?, desktop_id = NULL').run(randomUUID());
  await desktop.service.signIn('ada@example.com');
  assert.equal(desktop.status.error, 'account_mismatch');
  assert.equal(desktop.db.prepare('SELECT enabled FROM remote_access_state').pluck().get(), 0);
  // The one registration is from the first `turnOn`, so the mismatch was found before the cloud
  // was asked again.
  assert.equal(desktop.calls.filter((it) => it === 'register').length, 1);
});

test('once the program quits, nothing can be forgotten any more', async (t) => {
  const desktop = new PlayedDesktop(t);
  await desktop.turnOn();
  desktop.service.shutdown();
  // After shutdown `resetAll` throws, so its caller cannot take the data for deleted, whereas
  // `forget` quietly does nothing. Secrets and the enabled flag both survive.
  assert.throws(() => desktop.service.resetAll(), { message: 'remote access is shut down; no data was deleted' });
  desktop.service.forget();
  assert.ok(desktop.hasSecrets);
  assert.equal(desktop.db.prepare('SELECT enabled FROM remote_access_state').pluck().get(), 1);
});
