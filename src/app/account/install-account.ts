import { ACCOUNT_SMTP, type AppConfig } from '../../platform/config/index.ts';
import { install as installZivraAccount } from '../../platform/zivra-account/index.ts';
import type { Shell } from '../../shell/types.ts';
import type { Composition } from '../start/composition.ts';
import { dataFile, type PlatformWiring } from '../start/platform-wiring.ts';
import { runAll } from '../start/run-all.ts';
import { OwnAccountService } from './account-service.ts';

export interface AccountDeps {
  shell: Shell;
  platform: Pick<PlatformWiring, 'resolveDbKeyHex' | 'openExternal'>;
  config: Pick<AppConfig, 'zivraAccount' | 'remoteAccount'>;
}

/** Installs the product account. Where the makers run no service for it, the program runs its own. */
export async function installAccount(
  composition: Composition,
  { shell, platform, config: { zivraAccount, remoteAccount } }: AccountDeps,
): Promise<{ deleteData(): Promise<void> }> {
  const service = new OwnAccountService({
    shell,
    file: dataFile(shell.app.folders.userData, 'account-service.db'),
    keyHex: platform.resolveDbKeyHex(),
    codeMinutes: zivraAccount.codeMinutes,
    smtp: ACCOUNT_SMTP,
    openExternal: platform.openExternal,
    print: (line) => void process.stderr.write(`${line}\n`),
  });
  const account = await composition.install(
    'zivra-account',
    (ctx) => installZivraAccount(ctx, { secrets: shell.secrets }),
    {
      config: { issuer: async () => remoteAccount ?? service.issuer(), onboarding: zivraAccount },
      close: (installed) => installed.close(),
    },
  );
  return { deleteData: () => runAll([() => account.reset(), () => service.deleteData()]) };
}
