/*
 * Holds the words for remote access and the rules that choose among them. The tables turn states
 * and error codes into text, and the functions do the same for one phone. The views share them, so
 * a change here shows in the title bar, the panel and the phone list alike.
 */
import type {
  PhoneView,
  RemoteAccessStatus,
  RemoteStatusError,
} from '../../src/shared/platform-contracts/remote-access.ts';
import type { BadgeTone } from '../kit/badge.tsx';

/**
 * Taken from the contract, so a state added there makes the badge table below fail to compile
 * until it has an entry.
 */
type RemoteState = RemoteAccessStatus['state'];

/** The states that the title bar tells of. */
export const REMOTE_INDICATOR_STATES: RemoteState[] = ['connecting', 'reconnecting', 'connected', 'error'];

/**
 * Off and disabled look the same to the user. What differs is the panel: disabled still has a
 * switch, while off asks for a sign-in.
 */
export const REMOTE_STATE_BADGES: Record<RemoteState, { text: string; tone: BadgeTone }> = {
  off: { text: 'Off', tone: 'neutral' },
  signing_in: { text: 'Signing in', tone: 'accent' },
  disabled: { text: 'Off', tone: 'neutral' },
  connecting: { text: 'Connecting', tone: 'amber' },
  reconnecting: { text: 'Reconnecting', tone: 'amber' },
  connected: { text: 'Connected securely', tone: 'green' },
  error: { text: 'Needs attention', tone: 'red' },
};

/**
 * Has a text for each error code; the compiler reports one that is left out.
 */
export const REMOTE_ERROR_TEXTS: Record<RemoteStatusError, string> = {
  no_service: 'There is no service yet through which a phone could reach Zivra.',
  vault_unavailable:
    "This computer can't protect remote-access keys now. Remote access stays off; Zivra works as usual.",
  vault_basic_text: 'This Linux desktop stores keys as basic text. Remote access stays off; Zivra works as usual.',
  db_unencrypted: 'Your Zivra data file is not encrypted. Remote access stays off; Zivra works as usual.',
  vault_lost: 'The remote-access keys on this computer are missing. Forget remote access, then turn it on again.',
  invalid_email: 'Enter a valid email address.',
  sign_in_failed: 'Sign-in did not finish. Try again.',
  sign_in_timeout: 'The sign-in link was not opened in time. Try again.',
  account_mismatch: 'This Zivra is linked to a different remote account. Forget remote access to change accounts.',
  registration_failed: 'Zivra could not register this computer. Check your connection and try again.',
  credential_rejected: 'The relay does not accept this computer any more. Forget remote access, then turn it on again.',
  replaced: 'Another Zivra on this account uses this computer’s remote access. Retry to use it here.',
  connector_failed: 'The remote-access connection stopped several times. Retry when you are ready.',
  pairing_offline: 'Zivra is not connected to the relay yet. Wait a moment, then pair.',
  pairing_failed: 'Zivra could not make a pairing code. Try again.',
  forget_failed: 'Some remote-access data could not be deleted. Try again.',
  not_saved: 'Zivra could not save this change, so no phone can connect now. Free some disk space, then try again.',
};

/**
 * Errors for which the panel adds a Retry button. For the others the text stands alone.
 */
export const REMOTE_RETRY_ERRORS: RemoteStatusError[] = [
  'replaced',
  'connector_failed',
  'credential_rejected',
  'not_saved',
];

/**
 * The titles serve as keys in the list, so each must be unique.
 */
export const PHONE_FEATURES: { title: string; text: string }[] = [
  { title: 'Live chats', text: 'Read and reply. The iPhone keeps chats in memory only.' },
  { title: 'Approvals', text: 'Allow or deny when an app asks.' },
  { title: 'Runs and schedules', text: 'Follow runs and turn schedules on or off.' },
  { title: 'Apps and Access', text: 'Open your apps and change what they may use.' },
  { title: 'Files you send', text: 'Only files you send from a chat, up to 1 MiB.' },
];

/** For a fingerprint that the user compares with the one on the phone. */
export function groupByFour(text: string): string {
  // “abcdefghij” becomes “abcd efgh ij”: the last group may be shorter. The s flag lets a group
  // hold line breaks, so no character is dropped. Empty text has no match, and the result is then
  // empty too.
  return text.match(/.{1,4}/gs)?.join(' ') ?? '';
}

export function formatShortDate(time: string | number): string {
  // Uses the user's locale and time zone, and leaves out the year. A time that cannot be parsed
  // makes format throw.
  return new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' }).format(new Date(time));
}

/**
 * Null means there is nothing to add to the row.
 */
export function phoneStatusNote({ status, setup, cloudRemoval }: PhoneView): string | null {
  // Asked first, so a removed phone never shows a note about its setup.
  if (status === 'removed') {
    return cloudRemoval === 'pending' ? 'Removed on this computer. Cloud removal is pending.' : null;
  }
  if (setup === 'pending') return 'Paired on this computer. Connection setup is not complete yet.';
  return setup === 'failed' ? 'Connection setup failed. Remove this iPhone and pair it again.' : null;
}

/**
 * Removal wins over the connection: a removed phone that is still connected reads “Removed”, not
 * “Online”.
 */
export function phoneStateLabel({ status, connected }: PhoneView): string {
  if (status === 'removed') return 'Removed';
  return connected ? 'Online' : 'Offline';
}
