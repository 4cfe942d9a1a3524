import type { Page, PasskeyRequest, PermissionRequest, Session } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';

const log = createLogger('main');

/** Pages whose next tab capture is granted, once, each with its latest arming. */
const armedCaptures = new Map<number, symbol>();

/** Outside pages get no permission but a capture of their own tab that the program itself has begun. */
export function applySessionPolicy(
  sessions: { browse: Session; main: Session },
  selectPasskeyAccount: (labels: string[], relyingPartyId: string) => Promise<number>,
): void {
  denyAllPermissions(sessions.browse, 'browse-session', (page, permission, { mediaTypes }) =>
    browseCaptureGrant(page?.id, permission, mediaTypes),
  );
  denyAllPermissions(sessions.main, 'default-session');
  sessions.browse.onPasskeyRequest(createPasskeyChooserListener(selectPasskeyAccount));
}

/** Returns the function that undoes this arming, and no later one of the same page. */
export function armTabCapture(pageId: number): () => void {
  const arming = Symbol('arming');
  armedCaptures.set(pageId, arming);
  return () => {
    if (armedCaptures.get(pageId) === arming) armedCaptures.delete(pageId);
  };
}

/** The engine reports a tab capture as a media request without types; a page's own wish for a camera names them. */
export function browseCaptureGrant(pageId: number | undefined, permission: string, mediaTypes: unknown): boolean {
  if (pageId === undefined || permission !== 'media' || !armedCaptures.has(pageId)) return false;
  if (!Array.isArray(mediaTypes) || mediaTypes.length > 0) return false;
  return armedCaptures.delete(pageId);
}

export function denyAllPermissions(
  session: Session,
  label: string,
  allowRequest: (page: Page | null, permission: string, details: PermissionRequest) => boolean = () => false,
): void {
  session.onPermissionRequest((request) => {
    if (allowRequest(request.page, request.permission, request)) return true;
    log.debug(`${label}: permission '${request.permission}' denied`);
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
