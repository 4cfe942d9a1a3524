/*
 * Puts the product account together and returns two functions: one finds the issuer, the other
 * wipes the account. A remote account from the configuration wins; without one, lookups go to a
 * service that the program runs itself. Constructing that service starts no process, its first
 * issuer request does.
 */
import { ACCOUNT_SMTP, type AppConfig } from '../../platform/config/index.ts';
import { type IssuerConfig, install as installZivraAccount } from '../../platform/zivra-account/index.ts';
import { runAll } from '../../shared/run-all.ts';
import { dataFile } from '../start/platform-wiring.ts';
import type { Program } from '../start/program.ts';
import { OwnAccountService } from './account-service.ts';

/** Installs the product account. Where the makers run no service for it, the program runs its own. */
export async function installAccount(
  { composition, shell, resolveDbKeyHex, openExternal }: Program,
  { zivraAccount, remoteAccount }: AppConfig,
): Promise<{ issuer(): Promise<IssuerConfig>; deleteData(): Promise<void> }> {
  const print = (line: string) => void process.stderr.write(`${line}\n`);
  const service = new OwnAccountService({
    shell,
    file: dataFile(shell.app.folders.userData, 'account-service.db'),
    keyHex: resolveDbKeyHex(),
    codeMinutes: zivraAccount.codeMinutes,
    smtp: ACCOUNT_SMTP,
    openExternal,
    print,
  });
  // Asked again at each use, since the own service drops its issuer when its process exits, and
  // the next call then starts a new process.
  const issuer = async () => remoteAccount ?? service.issuer();
  const account = await composition.install(
    'zivra-account',
    (ctx) =>
      installZivraAccount(ctx, {
        secrets: shell.secrets,
        showTestCode(code) {
          const title = `Your Zivra code is ${code}`;
          shell.notify({ title, body: 'The demo sends no e-mail.' });
          print(title);
        },
      }),
    {
      config: { issuer, onboarding: { ...zivraAccount, codesAreShown: !remoteAccount && !ACCOUNT_SMTP } },
      close: (installed) => installed.close(),
    },
  );
  // The service's part first ends its process, if one runs, and then removes the database together
  // with its `-wal` and `-shm` files.
  return { issuer, deleteData: () => runAll([() => account.reset(), () => service.deleteData()]) };
}
