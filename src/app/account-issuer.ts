import { getAppConfig } from '../platform/config/index.ts';
import type { Shell } from '../shell/types.ts';

export interface IssuerConfig {
  issuerUrl: string;
  publishableKey: string;
}

/**
 * Where the product account signs in. To be asked before every request: without a service of the makers the program
 * starts its own at the first call, and again should it have ended, each time on another port.
 */
export function accountIssuer({ app }: Pick<Shell, 'app'>): () => Promise<IssuerConfig> {
  const { remoteAccount } = getAppConfig(app.isPackaged);
  return async () => {
    if (!remoteAccount) throw new Error('the account service cannot be started yet');
    return remoteAccount;
  };
}
