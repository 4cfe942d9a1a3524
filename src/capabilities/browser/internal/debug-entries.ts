/*
 * Builds the registry entries by which apps debug pages in the browser: open a session, send a
 * command, read events, close. Each entry spreads the shared owner and sandboxes first, then its
 * contract, then its own fields, so a later part wins where two name the same field. The handlers
 * keep no state and hand the arguments on to `sessions` together with the caller.
 */
import { type Entry, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, browserContracts as contracts } from '../../../shared/sdk/index.ts';
import { BROWSER_CONNECTION } from '../connector.ts';
import type { DebugSessions } from './debug-sessions.ts';

const entry = entryFactory<CapEntries>();
const base = { owner: 'browser', sandbox: ['app-view', 'app-script'] } as const;
/**
 * `connection` is a function, so the id is read when it is called and not while this module loads.
 */
const access = { action: 'browser.debug', connection: () => BROWSER_CONNECTION.id };

export function debugEntries(sessions: DebugSessions): Entry[] {
  return [
    entry('browser.openSession', {
      ...base,
      ...contracts['browser.openSession'],
      kind: 'mutate',
      access,
      run: (args, caller) => sessions.open(args, caller),
    }),
    entry('browser.cdp', {
      ...base,
      ...contracts['browser.cdp'],
      kind: 'mutate',
      access,
      run: (args, caller) => sessions.command(args, caller),
    }),
    entry('browser.events', {
      ...base,
      ...contracts['browser.events'],
      kind: 'read',
      access,
      read: (args, caller) => sessions.events(args, caller),
    }),
    // An app whose access was taken away may still close what it has opened.
    entry('browser.closeSession', {
      ...base,
      ...contracts['browser.closeSession'],
      kind: 'mutate',
      appScoped: true,
      run: (args, caller) => sessions.closeSession(args.sessionId, caller),
    }),
  ];
}
