/*
 * Declares the registry entries through which sandboxed app code reaches the website browser. Each
 * one joins the shared base, its contract from the SDK and an access rule, then hands arguments
 * and caller on to the service.
 */
import { type Entry, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, browserContracts as contracts } from '../../../shared/sdk/index.ts';
import { BROWSER_CONNECTION } from '../connector.ts';
import type { WebsiteBrowser } from './website-service.ts';

const entry = entryFactory<CapEntries>();
const base = { owner: 'browser', sandbox: ['app-view', 'app-script'] } as const;
/**
 * Every entry is checked against this one connection, whatever its arguments are.
 */
const connection = () => BROWSER_CONNECTION.id;

export function websiteBrowserEntries(websites: WebsiteBrowser): Entry[] {
  return [
    entry('browser.inspect', {
      ...base,
      ...contracts['browser.inspect'],
      kind: 'read',
      access: { action: 'browser.read', connection },
      read: (args, caller) => websites.inspect(args, caller),
    }),
    entry('browser.extract', {
      ...base,
      ...contracts['browser.extract'],
      kind: 'read',
      access: { action: 'browser.read', connection },
      read: (args, caller) => websites.extract(args, caller),
    }),
    entry('browser.workflow', {
      ...base,
      ...contracts['browser.workflow'],
      kind: 'mutate',
      access: { action: 'browser.interact', connection },
      // A workflow can change things, so it is a mutate entry with run instead of read, and needs
      // browser.interact rather than browser.read.
      run: (args, caller) => websites.workflow(args, caller),
    }),
  ];
}
