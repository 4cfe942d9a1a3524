import { callTexts } from '../../../src/shared/call-texts.ts';
import { hiddenDetailCounts, withoutCutPlaceholder } from '../../chat/hidden-details.ts';

const SHORT_LINES = 6;
const SHORT_LENGTH = 400;

/** What a call is about. First come the kinds of the private values that it hides. */
export function requestTexts(args: Parameters<typeof callTexts>[0]): ReturnType<typeof callTexts> {
  const shown = callTexts(args);
  const hidden = hiddenDetailCounts(shown.map(({ text }) => text)).map(({ label }) => label);
  return [...(hidden.length > 0 ? [{ label: 'Private details', text: hidden.join(', ') }] : []), ...shown];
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
