/*
 * Puts the account module together: a store over the settings, a port to the service, the account
 * service on top of both, and the entries that expose it. Test mode swaps the secret store and the
 * port, while the store, service and entry code stays the same. The caller gets back `reset` and
 * `close`, which lead straight to the service.
 */
import type { OnboardingConfig } from '../../../shared/platform-contracts/zivra-account.ts';
import type { SecretStore } from '../../../shell/types.ts';
import type { ModuleContext } from '../../context/index.ts';
import { TEST_STORAGE } from '../../secrets/index.ts';
import { type IssuerPort, ZivraAccountService } from './account-service.ts';
import { AccountStore } from './account-store.ts';
import { zivraAccountEntries } from './entries.ts';
import {
  type IssuerConfig,
  refreshSession,
  signOutAccount,
  startEmailSignIn,
  verifyEmailCode,
} from './issuer-client.ts';
import { createTestModeAuth, registerZivraAccountTestMode } from './testing/test-mode.ts';

/**
 * The redirect address sent with each sign-in e-mail ends in this path, and the callback listener
 * answers any other path with 404.
 */
const CALLBACK_PATH = '/zivra-account/callback';

export interface ZivraAccountConfig {
  /** Asked before every request, since the service may move. */
  issuer: () => Promise<IssuerConfig>;
  onboarding: OnboardingConfig;
}

export interface ZivraAccountDeps {
  secrets: SecretStore;
  /** Tells the user of the demo the code that no e-mail brings. */
  showTestCode(code: string): void;
}

export function install(ctx: ModuleContext<ZivraAccountConfig>, deps: ZivraAccountDeps) {
  const { issuer, onboarding } = ctx.config;
  const { testMode } = ctx;
  // Both modes use the same settings but seal with different secrets, so the real store does not
  // take over a session left by test mode.
  const store = new AccountStore(ctx.db.settings, testMode ? TEST_STORAGE : deps.secrets);
  const port = testMode ? createTestModeAuth(deps.showTestCode) : issuerPort(issuer, onboarding.codeMinutes);
  const service = new ZivraAccountService(port, store, ctx.log);
  ctx.entries.platform.register(zivraAccountEntries(service, onboarding));
  if (testMode) registerZivraAccountTestMode(testMode, { service, store });
  return { reset: () => service.reset(), close: () => service.close() };
}

function issuerPort(issuer: ZivraAccountConfig['issuer'], codeMinutes: number): IssuerPort {
  // The wait for the mailed link uses the same number of minutes that the user interface reads: 60
  // become 3,600,000 ms.
  const timeoutMs = codeMinutes * 60_000;
  return {
    // The lookup is awaited inside the async function, so when it fails the call rejects just like
    // a failed request, and the service handles both in one `catch`.
    startEmail: async (email) => startEmailSignIn(await issuer(), email, CALLBACK_PATH, { timeoutMs }),
    verifyCode: async (email, code) => verifyEmailCode(await issuer(), email, code),
    refresh: async (refreshToken) => refreshSession(await issuer(), refreshToken),
    signOut: async (accessToken) => signOutAccount(await issuer(), accessToken),
  };
}
