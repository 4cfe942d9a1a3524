import type { PasskeyRequest, Session } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';

const log = createLogger('main');

/** Outside pages get no permission. */
export function applySessionPolicy(
  sessions: { browse: Session; main: Session },
  selectPasskeyAccount: (labels: string[], relyingPartyId: string) => Promise<number>,
): void {
  denyAllPermissions(sessions.browse, 'browse-session');
  denyAllPermissions(sessions.main, 'default-session');
  sessions.browse.onPasskeyRequest(createPasskeyChooserListener(selectPasskeyAccount));
}

function denyAllPermissions(session: Session, label: string): void {
  session.onPermissionRequest(({ permission }) => {
    log.debug(`${label}: permission '${permission}' denied`);
    return false;
  });
  session.onPermissionCheck(() => false);
}

export function createPasskeyChooserListener(
  select: (labels: string[], relyingPartyId: string) => Promise<number>,
): (request: PasskeyRequest) => Promise<string | null> {
  return async ({ accounts, relyingPartyId }) => {
    const index = accounts.length === 1 ? 0 : await select(accounts.map(accountLabel), relyingPartyId);
    const chosen = accounts[index]?.credentialId ?? null;
    const outcome = chosen === null ? 'cancelled' : 'selected';
    log.info(`passkey chooser: ${accounts.length} account(s) for ${relyingPartyId} — ${outcome}`);
    return chosen;
  };
}

export function accountLabel(account: PasskeyRequest['accounts'][number]): string {
  return account.name ?? account.displayName ?? `Passkey ${account.credentialId.slice(0, 8)}`;
}
