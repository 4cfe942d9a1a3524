import type { TestModeRegistrar } from '../../../context/index.ts';
import type { IssuerPort, ZivraAccountService } from '../account-service.ts';
import type { AccountSession, AccountStore } from '../account-store.ts';
import { AccountError, type AccountTokens } from '../issuer-client.ts';

const TEST_CODE = '123456';

export const TEST_SESSION = {
  accountId: '00000000-0000-4000-8000-000000000001',
  email: 'user@example.test',
  refreshToken: 'test-refresh-token',
} as const satisfies AccountSession;

/** An account service without a network: it knows one code, and sends no mail with it. */
export function createTestModeAuth(showCode: (code: string) => void): IssuerPort {
  return {
    async startEmail() {
      showCode(TEST_CODE);
      const { promise, reject } = Promise.withResolvers<never>();
      promise.catch(() => {}); // it may be left unheard
      return { session: promise, cancel: () => reject(new AccountError('cancelled')) };
    },
    async verifyCode(email, code) {
      if (code !== TEST_CODE) throw new AccountError('invalid_code');
      return tokensFor(email);
    },
    refresh: async () => tokensFor(TEST_SESSION.email),
    async signOut() {},
  };
}

/** Signed in and past the first screens, at the start and after every reset. */
export function registerZivraAccountTestMode(
  registrar: TestModeRegistrar,
  { service, store }: { service: ZivraAccountService; store: AccountStore },
): void {
  seed();
  registrar.handle('test:onboarding_reset', () => service.reset());
  registrar.onReset(() => {
    service.reset();
    seed();
  });

  function seed(): void {
    store.save(TEST_SESSION);
    store.setDone(true);
    service.reload();
  }
}

function tokensFor(email: string): AccountTokens {
  const { accountId, refreshToken } = TEST_SESSION;
  return { accessToken: 'test-access-token', refreshToken, accountId, email, expiresAt: Number.MAX_SAFE_INTEGER };
}
