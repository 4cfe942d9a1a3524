import type { EntryContract, EntryTypes } from './contract.ts';
import { appsContracts } from './contracts/apps.ts';
import { browserContracts } from './contracts/browser.ts';
import { calendarContracts } from './contracts/calendar.ts';
import { chatContracts } from './contracts/chat.ts';
import { clipboardContracts } from './contracts/clipboard.ts';
import { clockContracts } from './contracts/clock.ts';
import { filesystemContracts } from './contracts/filesystem.ts';
import { googleContracts } from './contracts/google.ts';
import { harnessContracts } from './contracts/harness.ts';
import { healthContracts } from './contracts/health.ts';
import { interactionsContracts } from './contracts/interactions.ts';
import { notificationsContracts } from './contracts/notifications.ts';
import { profileContracts } from './contracts/profile.ts';
import { recordsContracts } from './contracts/records.ts';
import { resourcesContracts } from './contracts/resources.ts';
import { capScheduleContracts, schedulesContracts } from './contracts/schedules.ts';
import { scriptShellContracts, scriptsContracts } from './contracts/scripts.ts';
import { webContracts } from './contracts/web.ts';

/** Raised whenever a contract changes, so that an app can tell which table it speaks to. */
export const CONTRACT_VERSION = 7;

/** Every entry that mini apps reach. App authors read it in this order. */
export const capContracts = {
  ...harnessContracts,
  ...recordsContracts,
  ...profileContracts,
  ...filesystemContracts,
  ...appsContracts,
  ...browserContracts,
  ...scriptsContracts,
  ...capScheduleContracts,
  ...clockContracts,
  ...webContracts,
  ...clipboardContracts,
  ...notificationsContracts,
  ...resourcesContracts,
  ...googleContracts,
  ...calendarContracts,
  ...healthContracts,
};

export type CapEntries = EntryTypes<typeof capContracts>;

/** The entries of the owner's own screens that the SDK can check. All of them are in `platformContracts`. */
export const sdkPlatformContracts = {
  ...interactionsContracts,
  ...schedulesContracts,
  ...scriptShellContracts,
  ...chatContracts,
};

/** The contract of an entry, or nothing where the table has none. Both names may come from outside. */
export function lookupContract(bridge: string, name: string): EntryContract | undefined {
  if (bridge !== 'cap' && bridge !== 'platform') return undefined;
  const table: Record<string, EntryContract> = bridge === 'cap' ? capContracts : sdkPlatformContracts;
  return Object.hasOwn(table, name) ? table[name] : undefined;
}
