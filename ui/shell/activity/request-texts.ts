import type { PendingInteraction } from '../../../src/shared/sdk/index.ts';
import { hiddenDetailCounts, withoutCutPlaceholder } from '../../chat/hidden-details.ts';

type Argument = NonNullable<PendingInteraction['call']>['args'][number];

const SHORT_LINES = 6;
const SHORT_LENGTH = 400;

/** They keep a repeated or late call from doing harm, and tell the user nothing. */
const PRECAUTION = /^(requestKey|expected\w*(revision|version))$/i;

/** What a call is about, by names that the user can read. First come the kinds of the private values that it hides. */
export function requestTexts(args: Argument[]): { label: string; text: string }[] {
  const shown = args.filter(({ name }) => !PRECAUTION.test(name));
  const hidden = hiddenDetailCounts(shown.map(({ text }) => text)).map(({ label }) => label);
  return [
    ...(hidden.length > 0 ? [{ label: 'Private details', text: hidden.join(', ') }] : []),
    ...shown.map(({ name, text }) => ({ label: name === 'url' ? 'Address' : words(name), text })),
  ];
}

/** The beginning of a long text, or of one that begins with empty lines; null for one that can be shown as it is. */
export function beginningOf(text: string): string | null {
  const beginning = text
    .replace(/^\s*\n/, '')
    .split('\n', SHORT_LINES)
    .join('\n')
    .slice(0, SHORT_LENGTH);
  return beginning.length < text.trimEnd().length ? `${withoutCutPlaceholder(beginning).trimEnd()}…` : null;
}

function words(name: string): string {
  const text = name.replace(/_|(?<=[a-z])(?=[A-Z])/g, ' ').toLowerCase();
  return text.charAt(0).toUpperCase() + text.slice(1);
}
