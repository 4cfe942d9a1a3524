import { createLogger } from '../../../../../platform/logging/index.ts';

const log = createLogger('work-auth');

/**
 * Forms ask whether one may work, and profiles tell only whether one needs sponsorship. Whoever needs none may. Whoever
 * needs it may do so already, as with OPT or an H-1B, so that only the user knows the answer.
 */
export function synthesizeWorkAuthorization(record: Record<string, unknown>): void {
  if (answer(record, 'authorizedToWork', 'requiresSponsorship')) {
    log.debug('synthesized authorizedToWork from requiresSponsorship');
  }
  if (answer(record, 'Authorized to Work', 'Requires Sponsorship')) {
    log.debug('synthesized "Authorized to Work" from "Requires Sponsorship"');
  }
}

function answer(record: Record<string, unknown>, key: string, sponsorshipKey: string): boolean {
  const sponsorship = record[sponsorshipKey];
  const needsNone = typeof sponsorship === 'string' && /^(?:false|no)$/i.test(sponsorship.trim());
  if (!needsNone || (record[key] ?? '') !== '') return false;
  record[key] = 'Yes';
  return true;
}
