/*
 * Gives the test driver channels to set the answers of native controls, reset the data, send
 * events to the page, read back a filled form and use the chat. The handlers work on the services
 * and databases passed in. The map of mocks belongs to the caller, so it is emptied in place and
 * not replaced. The callbacks given to `onReset` cover just the mocks and the settings;
 * `reset_test_data` clears chats and apps itself.
 */
import { randomUUID } from 'node:crypto';
import { type InstalledBrowser, withTabBridge } from '../../capabilities/browser/index.ts';
import { scanSnapshotToFields } from '../../capabilities/forms/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import type { TestModeRegistrar } from '../../platform/context/index.ts';
import { type Connection, deleteAllSettings, settingsFor } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import type { ChromeViewHost } from '../../platform/window/index.ts';
import type { InstalledApps } from '../apps/install-app-catalog.ts';
import { clearChatAndApps } from '../settings/delete-all-data.ts';
import type { Program } from '../start/program.ts';

export interface AppTestModeDeps {
  testMocks: TestMocks;
  browser: InstalledBrowser;
  chat: Pick<ChatService, 'send' | 'mainId' | 'get' | 'announceChange'>;
  host: ChromeViewHost;
  apps: Pick<InstalledApps, 'close' | 'restart'>;
  /** Ends every run and deletes its sessions. */
  clearSessions(): Promise<void>;
}

const log = createLogger('test-mode');

/** What native controls answer in place of showing themselves, by their name. */
export type TestMocks = Map<string, { response: unknown; events?: unknown[] }>;

/** The channels through which the test driver steers the program as a whole. */
export function wireAppTestMode(
  registrar: TestModeRegistrar,
  { composition, databases }: Program,
  { testMocks, browser, chat, host, apps, clearSessions }: AppTestModeDeps,
): void {
  registrar.onReset(() => testMocks.clear());
  registrar.onReset(() => resetSettingsTestData(databases.zivra));
  registrar.handle('register_test_mock', (_sender, name, mock) => {
    const { response, events } = mock as { response: unknown; events?: unknown[] };
    // A second mock of the same name replaces the first.
    testMocks.set(String(name), { response, events });
    log.debug(`register_test_mock cmd=${name} events=${events?.length ?? 0}`);
  });
  registrar.handle('clear_test_mocks', () => {
    testMocks.clear();
    log.debug('clear_test_mocks');
  });
  registrar.handle('reset_test_data', async () => {
    log.info('reset_test_data');
    await apps.close(); // first, so that neither an app nor a run writes a row after its table was emptied
    await clearSessions();
    clearChatAndApps(databases);
    // Runs after the tables were emptied and before the apps restart, so that they start on data
    // that has been reset. The change is announced last, when the chats can be read anew.
    await composition.reset();
    await apps.restart();
    chat.announceChange();
  });
  registrar.handle('emit_test_event', (_sender, channel, payload) => host.page.send(String(channel), payload));
  registrar.handle('get_post_fill_snapshot', async (_sender, tabId) => {
    const snapshot = await withTabBridge(browser, String(tabId), 'get_post_fill_snapshot', (it) => it.snapshot());
    // A field whose name is empty or blank is left out; one without a value is given as null, so
    // `{ name: 'Email' }` becomes `{ name: 'Email', value: null }`.
    const fields = scanSnapshotToFields(snapshot).filter(({ name }) => name.trim());
    log.debug(`get_post_fill_snapshot: ${fields.length} named field(s)`);
    return fields.map(({ name, value = null }) => ({ name, value }));
  });
  // A missing conversation id becomes null, and a fresh request key makes the same text sent twice
  // two separate requests.
  registrar.handle('test_chat_send', (_sender, text, conversationId = null) =>
    chat.send({ text: text as string, conversationId: conversationId as string | null, requestKey: randomUUID() }),
  );
  registrar.handle('test_chat_main', () => chat.mainId());
  registrar.handle('test_chat_get', (_sender, conversationId) => chat.get(conversationId as string));
  log.info('test-mode IPC handlers registered');
}

/**
 * Removes all settings, then writes these two; the others are left without a stored value.
 * `auto_submit` takes its value as text.
 */
function resetSettingsTestData(zivra: Connection): void {
  deleteAllSettings(zivra);
  settingsFor(zivra, 'theme').set('theme', 'light');
  settingsFor(zivra, 'auto_submit').set('auto_submit', 'false');
}
