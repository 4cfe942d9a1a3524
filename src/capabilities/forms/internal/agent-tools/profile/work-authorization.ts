import { createLogger } from '../../../../../platform/logging/index.ts';

const log = createLogger('work-auth');

/** Whoever needs sponsorship is not authorized yet. */
const AUTHORIZED = new Map([
  ['true', 'No'],
  ['yes', 'No'],
  ['false', 'Yes'],
  ['no', 'Yes'],
]);

/** Forms ask whether one may work, and profiles tell only whether one needs sponsorship. */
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
  const authorized = typeof sponsorship === 'string' && AUTHORIZED.get(sponsorship.trim().toLowerCase());
  if (!authorized || (record[key] ?? '') !== '') return false;
  record[key] = authorized;
  return true;
}
