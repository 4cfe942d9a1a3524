/*
 * Plays both ends of a secure handshake in memory, seals one text on the phone's side and opens it
 * on the desktop's. The answer is `ok` only if the text comes out unchanged and `WebSocket` is a
 * constructor.
 */
import { WebSocket } from 'ws';
import { randomX25519KeyPair } from '../secure-session/noise-crypto.ts';
import { buildPrologue } from '../secure-session/prologue.ts';
import { InitiatorHandshake, ResponderHandshake } from '../secure-session/secure-session.ts';

const ID = '00000000-0000-4000-8000-000000000001';
const TEXT = 'selftest';

/** Whether a build has all that the connector needs. It opens no connection. */
export function runSelftest(): { type: 'selftest'; ok: boolean } {
  try {
    return { type: 'selftest', ok: carriesText() && typeof WebSocket === 'function' };
  } catch {
    // A throw at any step of the handshake counts as a failed test and does not reach the caller.
    return { type: 'selftest', ok: false };
  }
}

function carriesText(): boolean {
  const [phone, desktop] = [randomX25519KeyPair(), randomX25519KeyPair()];
  const prologue = buildPrologue({
    ...{ environment: 'development', accountId: ID, desktopId: ID, phoneInstallationId: ID, connectionId: ID },
    ...{ mode: 'paired', invitationId: null },
  });
  const initiator = new InitiatorHandshake({
    ...{ staticKeyPair: phone, prologue, expectedRemoteStatic: desktop.publicKey },
  });
  const responder = new ResponderHandshake({
    ...{ staticKeyPair: desktop, prologue, expectedRemoteStatic: phone.publicKey },
  });
  // The calls nest in the order of the messages. The responder gets its session only from
  // `finish(message3)`, so opening has to come last.
  const { message3, session } = initiator.continue(responder.respond(initiator.start()));
  const sealed = session.seal(Buffer.from(TEXT));
  return Buffer.from(responder.finish(message3).open(sealed)).toString() === TEXT;
}
