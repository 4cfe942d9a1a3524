import { readFileSync } from 'node:fs';

/** What runs in each sandbox beside the app: the bridge script, and the module that its page starts with. */
export function readGuestCode(): { bridgeScript: string; bootstrap: string } {
  const read = (path: string) => readFileSync(new URL(path, import.meta.url), 'utf8');
  const sdk = read('../../../../ui/build/app-sdk.js'); // built with the user interface
  return { bridgeScript: read('./bridge.page.js'), bootstrap: `${sdk}\n${read('./bootstrap.page.js')}` };
}
