import type { EntryTypes } from '../../../../../shared/sdk/contract.ts';
import type { Entry } from '../../../../registry/index.ts';
import type { EntryDescriptor } from '../protocol/messages.ts';
import { V2_SCHEMAS } from './apps.ts';
import { SHELL_V21_SCHEMAS, SHELL_V22_SCHEMAS, SHELL_V24_SCHEMAS } from './chat.ts';
import { LIVE_VIEW_SCHEMAS } from './live-view.ts';
import { C1_SCHEMAS } from './status.ts';

/** Every entry that a phone may call, in the order in which it reads of them. */
export const BUNDLE_SCHEMAS = {
  ...C1_SCHEMAS,
  ...V2_SCHEMAS,
  ...SHELL_V21_SCHEMAS,
  ...SHELL_V22_SCHEMAS,
  ...SHELL_V24_SCHEMAS,
  ...LIVE_VIEW_SCHEMAS,
};
type Bundle = typeof BUNDLE_SCHEMAS;

/** What passes when a phone calls an entry, and how it is called. */
export type PhoneEntryTypes = {
  [Name in keyof Bundle]: EntryTypes<Bundle>[Name] & { kind: Bundle[Name]['kind'] };
};

export const BUNDLE_ENTRIES: readonly EntryDescriptor[] = Object.entries(BUNDLE_SCHEMAS).map(
  ([name, { kind, since }]) => ({ name, kind, since }),
);

/** A capability registry's check: nothing becomes reachable from a phone by registering alone. */
export function assertBundleOnly(entries: readonly Entry[]): void {
  for (const { name, kind, remote } of entries) {
    const isPinned = BUNDLE_ENTRIES.some((it) => it.name === name && it.kind === kind && it.since === remote?.since);
    if (remote && !isPinned) throw new Error(`entry ${name}: remote entry not in the pinned bundle`);
  }
}
