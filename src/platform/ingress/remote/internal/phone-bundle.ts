import type { Entry } from '../../../registry/index.ts';

/** The entries that a phone may reach. This build has no phone link, so there are none. */
const PHONE_BUNDLE: ReadonlySet<string> = new Set();

/** A capability registry's check: nothing becomes reachable from a phone by registering alone. */
export function assertBundleOnly(entries: readonly Entry[]): void {
  for (const { name, remote } of entries) {
    if (remote && !PHONE_BUNDLE.has(name)) throw new Error(`entry ${name}: remote entry not in the pinned bundle`);
  }
}
