/*
 * Builds the registry entries for browser debugging from the shared contracts, with owner and
 * sandboxes given once to the factory. Each handler only forwards to the `DebugSessions` passed
 * in, which finds the session and checks that the caller owns it.
 */
import { type Entry, entryFactory } from '../../../../platform/registry/index.ts';
import { browserContracts } from '../../../../shared/sdk/index.ts';
import { BROWSER_CONNECTION } from '../../connector.ts';
import type { DebugSessions } from './debug-sessions.ts';

const entry = entryFactory(browserContracts, { owner: 'browser', sandbox: ['app-view', 'app-script'] });
const access = { action: 'browser.debug', connection: () => BROWSER_CONNECTION.id };

export function debugEntries(sessions: DebugSessions): Entry[] {
  return [
    entry('browser.openSession', { access, run: (args, caller) => sessions.open(args, caller) }),
    entry('browser.cdp', { access, run: (args, caller) => sessions.command(args, caller) }),
    entry('browser.events', { access, read: (args, caller) => sessions.events(args, caller) }),
    // An app whose access was taken away may still close what it has opened.
    entry('browser.closeSession', {
      appScoped: true,
      // Ownership is still checked here: `closeSession` compares the caller with the opener.
      run: (args, caller) => sessions.closeSession(args.sessionId, caller),
    }),
  ];
}
