import { MOBILE_LIMITS, type PhoneEntryTypes } from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { InteractionView } from '../../shared/sdk/index.ts';
import { fitList, shorten, withShorterTexts } from './fit.ts';

const TEXT_CHARS = [Number.POSITIVE_INFINITY, 1_000, 500, 250, 125, 60];

type Wire = PhoneEntryTypes['interactions.pending']['result'];

/** The oldest that wait, with texts as long as fit for all of them. */
export function interactionsWire(pending: readonly InteractionView[]): Wire {
  const shown = pending.slice(0, MOBILE_LIMITS.pageItems);
  const { interactions } = withShorterTexts(TEXT_CHARS, (chars) => ({
    interactions: shown.map((view) => short(view, chars)),
  }));
  return fitList({}, 'interactions', interactions);
}

/** The phone answers with an option as it was shown: the whole one is meant. */
export function wholeOption(options: readonly string[], answer: string): string {
  if (options.includes(answer)) return answer;
  const meant = new Set(options.filter((option) => TEXT_CHARS.some((chars) => shorten(option, chars) === answer)));
  if (meant.size > 1) throw new EntryError('unavailable', 'Answer this question on Desktop.');
  return [...meant][0] ?? answer;
}

function short({ title, summary, connection, options, ...view }: InteractionView, chars: number): InteractionView {
  return {
    ...{ ...view, title: shorten(title, chars), summary: shorten(summary, chars) },
    ...{ connection: shorten(connection, chars), options: options.map((option) => shorten(option, chars)) },
  };
}
