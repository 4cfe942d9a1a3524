import { lastingFailure } from '../platform/db/index.ts';
import {
  assertBundleOnly,
  isConnectorSelftest,
  RemoteAccessSlot,
  runConnectorSelftest,
} from '../platform/ingress/remote/index.ts';
import { createLogger } from '../platform/logging/index.ts';
import { EntryRegistry } from '../platform/registry/index.ts';
import { CAP_ENTRY_NAMES } from '../shared/bridge/cap-entries.ts';
import { PLATFORM_ENTRY_NAMES } from '../shared/bridge/platform-entries.ts';
import { errorMessage } from '../shared/error-message.ts';
import { StartError } from '../shared/start-error.ts';
import type { Shell } from '../shell/types.ts';
import { installModules } from './modules.ts';
import { CLOSE_LIMIT_MS, Composition, INSTALL_ORDER } from './start/composition.ts';
import { endFailedStart } from './start/failed-start.ts';
import { type DatabaseName, prepareWindowPlatform, startLogging, wirePlatform } from './start/platform-wiring.ts';
import { guardQuit } from './start/quit-guard.ts';

export interface BootOptions {
  shell: Shell;
  testMode: boolean;
  /** The user interface comes from the development server. */
  isDev: boolean;
  appRoot: string;
}

const DATA_FAILURES = {
  damaged: 'is damaged or missing. Put the folder back from a backup, or move it away to begin anew, then start again.',
  protected: 'cannot be written. Make the folder and all that it holds writable for your user, then start again.',
  newer: 'comes from a newer version of Zivra. Update Zivra, then start again.',
};

/** Builds the running program. Settles when it has started or given up; a failure ends with an error box and quits. */
export async function compose({ shell, isDev, appRoot, ...boot }: BootOptions): Promise<void> {
  const { app } = shell;
  if (isConnectorSelftest(process.env)) {
    runConnectorSelftest(shell);
    return;
  }
  const log = createLogger('main');
  const testMode = boot.testMode && !app.isPackaged;
  const platform = wirePlatform(shell, testMode);
  const { zivra, chat, apps } = platform.databases;
  const entries = { platform: new EntryRegistry(), cap: new EntryRegistry({ validate: assertBundleOnly }) };
  const composition = new Composition({
    order: INSTALL_ORDER,
    entries,
    testMode,
    databases: { zivra: () => zivra.get(), chat: () => chat.get(), apps: () => apps.get() },
    ipc: shell.ipc,
    closeLimitMs: CLOSE_LIMIT_MS,
    log,
  });
  let ending: Promise<void> | null = null;
  /** The program ends once, by a quit or by a failure; whichever comes later waits for the first. */
  const endBy = (end: () => Promise<void>) => {
    ending ??= end();
    return ending;
  };
  guardQuit(app, () => endBy(() => composition.close()), log);
  const remoteAccess = new RemoteAccessSlot();
  const closeDatabases = () => {
    remoteAccess.shutdown(); // a quit during the start can come before its own closing step, and it would open them again
    for (const database of [apps, chat, zivra]) database.close();
  };
  const giveUp = async (error: unknown) => {
    log.error('platform startup failed:', errorMessage(error));
    await composition.close();
    closeDatabases(); // the databases may have failed halfway through their opening
    const failure = lastingFailure(error);
    const file = `A file of your data in ${app.folders.userData}`;
    await endFailedStart(shell, failure ? new StartError(`${file} ${DATA_FAILURES[failure]}`) : error);
  };

  try {
    const logging = await composition.install('logging', () => startLogging(shell, testMode), {
      close: (started) => started.close(),
    });
    prepareWindowPlatform(shell, platform.nativeUi, appRoot);
    const open = (name: DatabaseName) => {
      const connection = platform.databases[name].get();
      log.debug(`${name}.db opened`);
      return connection;
    };
    const databases = await composition.install(
      'db',
      () => ({ zivra: open('zivra'), chat: open('chat'), apps: open('apps') }),
      { close: closeDatabases },
    );
    await installModules({
      ...platform,
      shell,
      isDev,
      composition,
      entries,
      databases,
      remoteAccess,
      fileSink: logging.fileSink,
    });
    entries.platform.seal();
    entries.platform.assertRegistered(PLATFORM_ENTRY_NAMES);
    entries.cap.assertRegistered(CAP_ENTRY_NAMES);
    composition.start(); // only now does the user interface load, so it meets every entry
    log.info('window created, IPC handlers registered');
  } catch (error) {
    await endBy(() => giveUp(error)); // during a quit, what has failed may just have been closed
  }
}
