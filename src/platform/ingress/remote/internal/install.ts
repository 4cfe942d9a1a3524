/*
 * Builds the remote access service from the configuration, the vault, the sign-in, the dialogs and
 * the connector process, and ties it to the rest of the program. Commands come in through the
 * platform entries, other modules ask through the slot, and suspend and resume come from the
 * shell's power events. Status changes flow out through one `Listeners` object that entries and
 * slot share. The service starts after all of this is wired, and the returned `close` goes through
 * the slot's shutdown.
 */
import { hostname } from 'node:os';
import { join } from 'node:path';
import { Listeners } from '../../../../shared/listeners.ts';
import type { RemoteAccessStatus } from '../../../../shared/platform-contracts/remote-access.ts';
import type { AppWindow, Shell } from '../../../../shell/types.ts';
import type { RemoteAccessConfig } from '../../../config/index.ts';
import type { ModuleContext } from '../../../context/index.ts';
import { createLogger } from '../../../logging/index.ts';
import type { NativeUi } from '../../../window/index.ts';
import { type IssuerConfig, signOutAccount, startEmailSignIn } from '../../../zivra-account/index.ts';
import { systemClock } from './connector/clock.ts';
import { forkConnector } from './fork-connector.ts';
import { ControlClient } from './host/control-client.ts';
import { remotePlatformEntries } from './host/platform-entries.ts';
import { readProtectionStatus } from './host/protection.ts';
import { RemoteAccessService } from './host/remote-access-service.ts';
import { renderQrSvgDataUrl } from './host/render-qr.ts';
import { formatFingerprint } from './host/status.ts';
import { RemoteAccessVault } from './host/vault.ts';
import type { RemoteHandlers } from './policy/handlers.ts';
import { phoneRegistry, reserveNames } from './policy/phone-registry.ts';
import type { RemoteAccessSlot } from './remote-access-slot.ts';

const CALLBACK_PATH = '/remote-access/callback';
const MAX_NAME = 64;

export interface RemoteAccessInstall {
  slot: RemoteAccessSlot;
  shell: Pick<Shell, 'app' | 'secrets' | 'power' | 'startUtility' | 'createChannel'>;
  handlers: RemoteHandlers;
  /** Where the user signs in for remote access. */
  issuer(): Promise<IssuerConfig>;
  dbEncrypted(): boolean;
  nativeUi: NativeUi;
  /**
   * Asked again for each dialog, because the window can be gone by then.
   */
  window(): AppWindow | null;
}

/** Serves phones from here on, if the user has turned that on. */
export async function install(
  ctx: ModuleContext<RemoteAccessConfig>,
  deps: RemoteAccessInstall,
): Promise<{ close(): void }> {
  const { slot, shell, nativeUi, window, issuer, dbEncrypted } = deps;
  const { environment, accessApiUrl, iceHosts, autoApprovePairing } = ctx.config;
  const registry = phoneRegistry(deps.handlers);
  reserveNames(ctx.entries.cap, registry);
  const changes = new Listeners<RemoteAccessStatus>();
  const log = createLogger('remote-access');
  const info = (text: string) => log.info(text);
  // The test module is loaded in test mode alone. Otherwise `played` is falsy and each `played?.`
  // gives undefined, so the real parts apply. Its `outside` is spread last into the options and
  // wins over those of the same name.
  const played =
    ctx.testMode &&
    (await import('./testing/test-mode.ts')).createTestModeRemoteAccess({ hasService: accessApiUrl !== null });
  // Set by `signIn` and reused by `signOut`. While it is null, signing out does nothing.
  let account: IssuerConfig | null = null;
  const service = new RemoteAccessService({
    ...{ environment, accessApiUrl, registry, info, clock: systemClock, leases: slot.sessions },
    // A function, so the database is looked up at each use and not when the service is built.
    db: () => ctx.db.zivra.get(),
    vault: new RemoteAccessVault(join(shell.app.folders.userData, 'remote-access'), played?.storage ?? shell.secrets),
    protection: () => readProtectionStatus({ storage: shell.secrets, dbEncrypted }),
    control: new ControlClient(accessApiUrl ?? '', iceHosts),
    async signIn(email) {
      account = await issuer();
      return startEmailSignIn(account, email, CALLBACK_PATH);
    },
    // To ask for the account service again could start it anew, after everything was deleted.
    signOut: async (token) => void (account && (await signOutAccount(account, token))),
    spawn: () => forkConnector(shell),
    confirmEnable: () => nativeUi.confirmRemoteAccessEnable(window()),
    async confirmPairing({ fingerprint }, signal) {
      // In test mode the setting is ignored and the dialog is asked.
      if (autoApprovePairing && !ctx.testMode) {
        info('pairing: approved automatically (development build)');
        return true;
      }
      // Four groups a line, as the eye compares them with the phone.
      const lines = formatFingerprint(fingerprint).replace(/(.{19}) /g, '$1\n');
      // Nineteen characters are four groups of four with three spaces between them; the space
      // after them became the line break.
      return nativeUi.confirmRemoteAccessPairing(window(), { fingerprint: lines }, signal);
    },
    renderQr: renderQrSvgDataUrl,
    displayName: desktopName(hostname()),
    emit: (status) => changes.emit(status),
    warn: (text) => log.warn(text),
    ...played?.outside,
  });
  if (ctx.testMode) played?.registerChannels(ctx.testMode, service);
  ctx.entries.platform.register(remotePlatformEntries(service, changes));
  // Kept so that shutdown can detach both power listeners.
  const stopListening = [
    shell.power.on('suspend', () => service.suspend()),
    shell.power.on('resume', () => service.resume()),
  ];
  // Functions and not values: each question is answered from the service's state at that moment.
  slot.install({
    status: () => service.status(),
    ready: () => service.ready(),
    isPaired: (fingerprint) => service.isPaired(fingerprint),
    isRemoved: (fingerprint) => service.isRemoved(fingerprint),
    resetAllData: () => service.resetAll(),
    turnCredentials: () => service.turnCredentials(),
    // Listeners learn that something changed, not what; they ask the slot for the rest.
    onChange: (listener) => changes.listen(() => listener()),
    shutdown() {
      // Detached first, so that no suspend or resume reaches a service that is shutting down.
      for (const stop of stopListening) stop();
      service.shutdown();
    },
  });
  using started = new DisposableStack(); // should the start fail, the rest of the program closes without this module
  // Registered before the start: if `startIfReady` throws, leaving the function runs this
  // shutdown.
  started.defer(() => slot.shutdown());
  service.startIfReady();
  // Moves the shutdown out of `started`, which is disposed when the function returns and would
  // otherwise stop the service at once. A second `dispose` on the moved stack does nothing, so
  // `close` may be called again.
  const owned = started.move();
  return { close: () => owned.dispose() };
}

/**
 * Drops characters outside printable ASCII, trims, then cuts to 64. `Büro-PC` becomes `Bro-PC`; a
 * name with nothing left becomes the fallback.
 */
export function desktopName(host: string): string {
  const printable = host.replace(/[^ -~]/g, '').trim();
  return printable.slice(0, MAX_NAME) || 'Zivra desktop';
}
