import type { PendingInteraction } from './sdk/index.ts';

type Argument = NonNullable<PendingInteraction['call']>['args'][number];

/** They keep a repeated or late call from doing harm, and tell the user nothing. */
const PRECAUTION = /^(requestKey|expected\w*(revision|version))$/i;

/** What a call is about, by names that the user can read. */
export function callTexts(args: readonly Argument[]): { label: string; text: string }[] {
  const shown = args.filter(({ name }) => !PRECAUTION.test(name));
  return shown.map(({ name, text }) => ({ label: name === 'url' ? 'Address' : words(name), text }));
}

function words(name: string): string {
  const text = name.replace(/_|(?<=[a-z])(?=[A-Z])/g, ' ').toLowerCase();
  return text.charAt(0).toUpperCase() + text.slice(1);
}
