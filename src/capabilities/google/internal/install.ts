import type { Accounts } from '../../../platform/accounts/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import { type Entry, type EntryCaller, entryFactory, type Invocation } from '../../../platform/registry/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { type CapEntries, googleContracts } from '../../../shared/sdk/index.ts';
import { GOOGLE_SCOPES, googleProvider } from './google-provider.ts';
import { type GoogleRead, getDocument, getMessage, listFiles, listMessages } from './google-reads.ts';

/** Without a client id of the build nobody can sign in, and the entries find no account. */
export function install(
  ctx: ModuleContext<{ clientId: string | null }>,
  accounts: Pick<Accounts, 'request' | 'registerProvider'>,
): { close(): void } {
  const registered = ctx.entries.cap.register(googleEntries(accounts));
  const { clientId } = ctx.config;
  const provider = clientId && !ctx.testMode ? registerProvider() : null;
  if (!clientId) ctx.log.info('Google accounts cannot be connected: this build has no client id.');

  /** The program starts without Google's accounts where theirs cannot be read, as with a locked keyring. */
  function registerProvider() {
    try {
      return accounts.registerProvider(googleProvider(clientId!));
    } catch (error) {
      ctx.log.error('Google accounts are not available:', errorMessage(error));
      return null;
    }
  }

  return {
    close() {
      registered.unregister();
      provider?.unregister();
    },
  };
}

const entry = entryFactory(googleContracts, { owner: 'google', sandbox: ['app-view', 'app-script'] });

export function googleEntries(accounts: Pick<Accounts, 'request'>): Entry[] {
  /** The accounts service adds the token of the account that the call was admitted for. */
  const reading =
    <Name extends keyof typeof googleContracts>(connector: keyof typeof GOOGLE_SCOPES, read: GoogleRead<Name>) =>
    async (args: CapEntries[Name]['args'], _caller: EntryCaller, invocation?: Invocation) => {
      const response = await accounts.request({
        providerId: 'google',
        action: `${connector}.read`,
        scopes: [GOOGLE_SCOPES[connector]],
        request: { url: read.url(args) },
        invocation,
      });
      return read.result(response, args);
    };
  return [
    entry('gmail.listMessages', { access: { action: 'gmail.read' }, read: reading('gmail', listMessages) }),
    entry('gmail.getMessage', { access: { action: 'gmail.read' }, read: reading('gmail', getMessage) }),
    entry('drive.listFiles', { access: { action: 'drive.read' }, read: reading('drive', listFiles) }),
    entry('docs.getDocument', { access: { action: 'docs.read' }, read: reading('docs', getDocument) }),
  ];
}
