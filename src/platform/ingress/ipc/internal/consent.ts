import type { AccessLevel } from '../../../access/index.ts';

/** What the user does in the interface: works with the own files, and follows or stops a script. */
const DONE_BY_HAND = [
  'fs.list',
  'fs.read',
  'fs.write',
  'fs.mkdir',
  'fs.rename',
  'fs.remove',
  'scripts.watch',
  'scripts.cancel',
];

/** These show an app only its own scripts' runs and those that it started. The user was asked when it started them. */
const AGREED_BEFORE = ['scripts.get', 'scripts.list'];

/** Whether the user has yet to be asked, has said yes, or has refused once and for all. */
export type Consent = 'needed' | 'given' | 'refused';

/**
 * At Ask the user's own click is the answer, and so is a file that the interface shows again by itself. Whatever else
 * the page calls may be the wish of somebody else. An agent's tools call from within main, never from the page.
 */
export function consentTo(entryName: string, level: AccessLevel, isFromPage: boolean): Consent {
  if (level === 'off') return 'refused';
  if (level === 'allow' || AGREED_BEFORE.includes(entryName)) return 'given';
  return isFromPage && DONE_BY_HAND.includes(entryName) ? 'given' : 'needed';
}
