/*
 * Plays both ends of the secure session against each other in memory, with no transport between
 * them. The helpers fill in fixed key pairs and a shared prologue, and connect carries the three
 * handshake messages across to yield two joined sessions. Refusals that differ in one input stand
 * in tables, and each row becomes a test of its own. After the expected error, many tests also
 * check what is left behind: a handshake that is used up, a session that is closed, or one that
 * stays open but takes no more.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultNoiseCrypto, randomX25519KeyPair } from './noise-crypto.ts';
import { type HandshakeOptions, InitiatorHandshake, keyFingerprint, ResponderHandshake } from './secure-session.ts';

const [phone, desktop, stranger] = [randomX25519KeyPair(), randomX25519KeyPair(), randomX25519KeyPair()];
const prologue = Buffer.alloc(95, 1);
/**
 * assert.throws compares each property given here, so an error whose message says more than its
 * code would fail the test.
 */
const fails = (code: string) => ({ name: 'SessionError', message: code, code });

function initiator(options: Partial<HandshakeOptions> = {}): InitiatorHandshake {
  return new InitiatorHandshake({ staticKeyPair: phone, prologue, ...options });
}

function responder(options: Partial<HandshakeOptions> = {}): ResponderHandshake {
  return new ResponderHandshake({ staticKeyPair: desktop, prologue, ...options });
}

/** The session as the phone has it and as the desktop has it. */
function connect(ofDesktop: Partial<HandshakeOptions> = {}, ofPhone: Partial<HandshakeOptions> = {}) {
  // The options of the desktop come first, yet in the result the phone's session does. An error at
  // any step passes straight through to the caller, which is what the tests of refused sessions
  // rely on.
  const [from, to] = [initiator(ofPhone), responder(ofDesktop)];
  const { message3, session } = from.continue(to.respond(from.start()));
  return [session, to.finish(message3)] as const;
}

test('both ends come to one session, in which each knows the other', () => {
  const from = initiator({ expectedRemoteStatic: desktop.publicKey });
  const to = responder({ expectedRemoteStatic: phone.publicKey });
  const message1 = from.start();
  const message2 = to.respond(message1);
  const { message3, session } = from.continue(message2);
  const other = to.finish(message3);

  // A public key takes 32 bytes and an authentication tag 16. The second message is 32 + (32 + 16)
  // + 16 = 96, the last 16 being the tag of an empty payload; the third is (32 + 16) + 16 = 64.
  assert.deepEqual([message1.length, message2.length, message3.length], [32, 96, 64]);
  // A hash of 32 bytes gives 43 characters of base64url without padding.
  assert.match(session.sessionId, /^[\w-]{43}$/);
  assert.equal(other.sessionId, session.sessionId);
  assert.deepEqual([session.remoteStaticKey, other.remoteStaticKey], [desktop.publicKey, phone.publicKey]);
  assert.match(other.remoteFingerprint, /^[\da-f]{64}$/);
  assert.equal(other.remoteFingerprint, keyFingerprint(phone.publicKey));
  for (const [sender, receiver] of [
    [session, other],
    [other, session],
  ] as const) {
    // Two texts each way show that the ciphers at both ends move on together after a message, and
    // that each direction has its own.
    for (const text of ['one', 'two']) assert.equal(`${receiver.open(sender.seal(Buffer.from(text)))}`, text);
  }
  assert.throws(() => from.continue(message2), fails('wrong_phase'));
  assert.throws(() => to.finish(message3), fails('wrong_phase'));
});

const message1 = () => initiator().start();
/**
 * Each run must throw by itself. In the row with two calls the first one succeeds, and only the
 * second finds the handshake in the wrong phase.
 */
const broken: { name: string; run(to: ResponderHandshake): unknown; code: string }[] = [
  { name: 'the last message first', run: (to) => to.finish(Buffer.alloc(64)), code: 'wrong_phase' },
  {
    name: 'the first message twice',
    run(to) {
      to.respond(message1());
      to.respond(message1());
    },
    code: 'wrong_phase',
  },
  { name: 'a short message', run: (to) => to.respond(message1().subarray(1)), code: 'handshake_failed' },
  {
    name: 'a payload',
    // These 33 bytes are a whole first message and one byte of payload, which the handshake
    // refuses although Noise would allow it.
    run: (to) => to.respond(Buffer.concat([message1(), Buffer.alloc(1)])),
    code: 'handshake_failed',
  },
  { name: 'a key that gives no secret', run: (to) => to.respond(Buffer.alloc(32)), code: 'handshake_failed' },
  { name: 'a message that is too large', run: (to) => to.respond(Buffer.alloc(65_536)), code: 'too_large' },
];

for (const { name, run, code } of broken) {
  test(`a handshake ends for good with ${name}`, () => {
    const to = responder();
    assert.throws(() => run(to), fails(code));
    // A valid first message is refused now too, so the failure has used up the handshake and not
    // just the one message.
    assert.throws(() => to.respond(message1()), fails('wrong_phase'));
  });
}

const pin = { expectedRemoteStatic: stranger.publicKey };
/**
 * The first message is not encrypted, so a different prologue shows only when the phone reads the
 * second one. A wrong pin stops the phone in continue, but the desktop not before finish, when the
 * phone already has its session.
 */
const apart: { name: string; ofPhone?: Partial<HandshakeOptions>; ofDesktop?: typeof pin; code: string }[] = [
  { name: 'in another context', ofPhone: { prologue: Buffer.alloc(95, 2) }, code: 'handshake_failed' },
  { name: 'where the phone expects another desktop', ofPhone: pin, code: 'pin_mismatch' },
  { name: 'where the desktop expects another phone', ofDesktop: pin, code: 'pin_mismatch' },
];

for (const { name, ofPhone, ofDesktop, code } of apart) {
  test(`there is no session ${name}`, () => assert.throws(() => connect(ofDesktop, ofPhone), fails(code)));
}

test('the largest message passes, and a larger one costs nothing', () => {
  const [ofPhone, ofDesktop] = connect();
  // Sealing adds a tag of 16 bytes, so 65,519 bytes of text fill a message of 65,535. The refusal
  // comes before anything is encrypted, so both ends still agree on the next message and the
  // desktop can open it.
  assert.throws(() => ofPhone.seal(Buffer.alloc(65_520)), fails('too_large'));
  assert.equal(ofDesktop.open(ofPhone.seal(Buffer.alloc(65_519))).length, 65_519);
});

/**
 * The first row flips one bit of the first byte, and the second is a byte shorter than a tag
 * alone.
 */
const forged: { name: string; forge(sealed: Buffer): Buffer; code: string }[] = [
  { name: 'was changed', forge: (sealed) => sealed.fill(sealed[0]! ^ 1, 0, 1), code: 'decrypt_failed' },
  { name: 'is no sealed message', forge: () => Buffer.alloc(15), code: 'decrypt_failed' },
  { name: 'is too large', forge: () => Buffer.alloc(65_536), code: 'too_large' },
];

for (const { name, forge, code } of forged) {
  test(`what ${name} ends the session`, () => {
    const [ofPhone, ofDesktop] = connect();
    const sealed = Buffer.from(ofPhone.seal(Buffer.from('text')));
    // The forgery is made on a copy, because fill changes its buffer in place. The intact message
    // below is thus refused for the closed session and not for its content.
    assert.throws(() => ofDesktop.open(forge(Buffer.from(sealed))), fails(code));
    assert.ok(ofDesktop.closed);
    assert.throws(() => ofDesktop.open(sealed), fails('closed'));
    assert.throws(() => ofDesktop.seal(sealed), fails('closed'));
  });
}

const spent: { name: string; limits: { messages: number; bytes: number }; passed: number }[] = [
  { name: 'messages', limits: { messages: 2, bytes: 1000 }, passed: 2 },
  { name: 'bytes, with those of the seal', limits: { messages: 1000, bytes: 60 }, passed: 3 }, // 20 each
];

for (const { name, limits, passed } of spent) {
  test(`after so many ${name}, a session takes nothing more either way`, () => {
    // Only the desktop gets the low limits. The phone keeps the default ones, so it can seal the
    // one message too many.
    const [ofPhone, ofDesktop] = connect({ limits: { ...limits, ms: 1000 } });
    const sealed = Array.from({ length: passed + 1 }, () => ofPhone.seal(Buffer.from('text')));
    // The limit is checked before a message is counted: with 60 bytes allowed, the third message
    // still opens at 40 and brings the sum to 60, and the fourth is refused.
    for (const message of sealed.slice(0, passed)) ofDesktop.open(message);
    assert.ok(ofDesktop.needsRollover());
    assert.throws(() => ofDesktop.open(sealed.at(-1)!), fails('rollover_required'));
    // The desktop has sent nothing yet, but a full count in one direction stops both.
    assert.throws(() => ofDesktop.seal(Buffer.alloc(1)), fails('rollover_required'));
    assert.ok(!ofDesktop.closed);
  });
}

test('a session lasts half an hour, whatever the clock on the wall shows', (t) => {
  let steady = 5000;
  // The clocks are replaced before connect, since a session notes its start when it is made.
  t.mock.method(performance, 'now', () => steady);
  t.mock.method(Date, 'now', () => 0);
  const [ofPhone] = connect();
  // At 1,799,999 ms the session still seals; one more makes 1,800,000, which is the limit itself
  // and already too late.
  steady += 1_799_999;
  ofPhone.seal(Buffer.alloc(1));
  steady++;
  assert.throws(() => ofPhone.seal(Buffer.alloc(1)), fails('rollover_required'));
});

test('nothing that could open its messages outlasts a closed session', () => {
  // The set holds the very arrays that the handshake works with, not copies, so it shows at the
  // end whether they were overwritten.
  const secrets = new Set<Uint8Array>();
  const [, ofDesktop] = connect({
    crypto: {
      ...defaultNoiseCrypto,
      generateKeypair() {
        const pair = randomX25519KeyPair();
        secrets.add(pair.privateKey);
        return pair;
      },
      hkdf(chainingKey, input) {
        const keys = defaultNoiseCrypto.hkdf(chainingKey, input);
        // Noise derives the two transport keys with an empty input, so this picks out the final
        // chaining key and both of those keys.
        if (input.length === 0) for (const key of [chainingKey, ...keys.slice(0, 2)]) secrets.add(key);
        return keys;
      },
    },
  });
  ofDesktop.close();
  // One ephemeral private key, one chaining key and two transport keys make the four.
  assert.deepEqual([...secrets].map(Buffer.from), Array(4).fill(Buffer.alloc(32)));
});
