/*
 * Installs the model connections through the composition, handing them the program's secrets, its
 * data folder and a way to open web pages.
 */
import { install } from '../../capabilities/models/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { Program } from '../start/program.ts';

const log = createLogger('main');

/** Installs the user's connections to the providers of models. */
export function installModels({ composition, shell, openExternal }: Program, access: AccessService) {
  const { userData } = shell.app.folders;
  return composition.install('models', (ctx) =>
    install(ctx, {
      access,
      secrets: shell.secrets,
      openExternal(url) {
        // The callback returns nothing that a caller could await, so a failure is caught and
        // logged here; otherwise it would become an unhandled rejection.
        openExternal(url).catch((error) => log.error('could not open the sign-in URL:', errorMessage(error)));
      },
      dataDir: userData,
      revealDataDir: () => shell.app.openFolder(userData),
    }),
  );
}
