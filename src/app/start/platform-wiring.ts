import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { registerStringCheck } from '../../capabilities/database/schema.ts';
import { createDbConnection, type DbConnection, resolveDbKeyHex } from '../../platform/db/index.ts';
import {
  createFileSink,
  createLogger,
  type FileSink,
  initRemoteLogging,
  initReporter,
  initTelemetry,
  installCrashReporting,
  setFileWriter,
  shutdownRemoteLogging,
  shutdownTelemetry,
} from '../../platform/logging/index.ts';
import { applySessionPolicy, NativeUi, registerAppProtocol } from '../../platform/window/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { Shell } from '../../shell/types.ts';
import { APPS_SCHEMA, CHAT_SCHEMA, migrator, ZIVRA_SCHEMA } from '../schema/index.ts';

const log = createLogger('main');

export type DatabaseName = 'zivra' | 'chat' | 'apps';

export interface PlatformWiring {
  /** None is open yet. */
  databases: Record<DatabaseName, DbConnection>;
  resolveDbKeyHex(): string | null;
  /** Whether every database is encrypted on the disk. */
  isEncrypted(): boolean;
  /** Opens an address in the default browser. In test mode it is only recorded. */
  openExternal(url: string): Promise<void>;
  nativeUi: NativeUi;
}

export function wirePlatform(shell: Shell, testMode: boolean): PlatformWiring {
  const { app, secrets, boxes } = shell;
  const autoConfirm = process.env.ZIVRA_AUTO_CONFIRM === '1' && !app.isPackaged;
  const nativeUi = new NativeUi(boxes, { autoConfirm });
  nativeUi.setNativeUiTestMode(testMode && process.env.ZIVRA_DEMO !== '1'); // a person uses the demo, and can answer

  const { userData } = app.folders;
  let keyHex: string | null | undefined; // asked for once, while no file is open yet
  const resolveKeyHex = () => {
    if (keyHex === undefined) keyHex = resolveDbKeyHex({ testMode, secrets, userData, prepare: registerStringCheck });
    return keyHex;
  };
  const connection = (name: DatabaseName, schema: readonly string[]) =>
    createDbConnection({ path: () => dataFile(userData, `${name}.db`), resolveKeyHex, migrate: migrator(schema) });
  const databases = {
    zivra: connection('zivra', ZIVRA_SCHEMA),
    chat: connection('chat', CHAT_SCHEMA),
    apps: connection('apps', APPS_SCHEMA),
  };
  return {
    databases,
    resolveDbKeyHex: resolveKeyHex,
    isEncrypted: () => Object.values(databases).every((database) => database.isEncrypted()),
    async openExternal(url) {
      if (testMode) nativeUi.recordExternalOpen(url);
      else await app.openExternal(url);
    },
    nativeUi,
  };
}

export interface StartedLogging {
  fileSink: FileSink | null;
  close(): Promise<void>;
}

/** From here on every failure is in the log file. Closed last for the same reason. */
export async function startLogging({ app }: Pick<Shell, 'app'>, testMode: boolean): Promise<StartedLogging> {
  let fileSink: FileSink | null = null;
  try {
    const sink = createFileSink(join(app.folders.userData, 'logs'));
    setFileWriter((line) => sink.write(line));
    fileSink = sink;
  } catch (error) {
    log.warn('persistent file logging unavailable:', errorMessage(error));
  }
  const { isPackaged } = app;
  initReporter({ dsn: process.env.ZIVRA_REPORT_DSN });
  installCrashReporting(app);
  log.info(`app ready (packaged=${isPackaged}, testMode=${testMode})`);
  await initTelemetry({ isPackaged }); // before the first model call, so that no run is missed
  await initRemoteLogging({ isPackaged });
  return {
    fileSink,
    async close() {
      await Promise.allSettled([shutdownTelemetry(), shutdownRemoteLogging()]);
      setFileWriter(null);
      fileSink?.close();
    },
  };
}

/** Whatever a page could ask for is decided before the first page exists. */
export function prepareWindowPlatform(shell: Shell, nativeUi: NativeUi, appRoot: string): void {
  const main = shell.session();
  registerAppProtocol(main, join(appRoot, 'ui', 'build'));
  applySessionPolicy({ browse: shell.session('persist:browse'), main }, (labels, relyingPartyId) =>
    nativeUi.selectPasskeyAccount(labels, relyingPartyId),
  );
}

export function dataFile(userData: string, name: string): string {
  const folder = join(userData, 'data');
  mkdirSync(folder, { recursive: true });
  return join(folder, name);
}
