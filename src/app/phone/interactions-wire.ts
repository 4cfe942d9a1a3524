import { MOBILE_LIMITS, type PhoneEntryTypes } from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { callTexts } from '../../shared/call-texts.ts';
import type { InteractionView, PendingInteraction } from '../../shared/sdk/index.ts';
import { fitList, shorten, withShorterTexts } from './fit.ts';

/** Enough for most paths and addresses; a whole file tells a phone's user no more than its beginning. */
const ARGUMENT_CHARS = 300;

const TEXT_CHARS = [Number.POSITIVE_INFINITY, 1_000, 500, 250, 125, 60];

type Wire = PhoneEntryTypes['interactions.pending']['result'];

/** The oldest that wait, with texts as long as fit for all of them. */
export function interactionsWire(pending: readonly PendingInteraction[]): Wire {
  const shown = pending.slice(0, MOBILE_LIMITS.pageItems).map(withCall);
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

/** The phone knows no fields for what a call is about, without which nobody can decide. The place comes first. */
function withCall({ call, ...view }: PendingInteraction): InteractionView {
  const texts = callTexts(call?.args ?? []).toSorted((a, b) => Number(isPlace(b)) - Number(isPlace(a)));
  const lines = texts.map(({ label, text }) => `${label}: ${shorten(text, ARGUMENT_CHARS)}`);
  return { ...view, summary: [view.summary, ...lines].join('\n') };
}

function isPlace({ label }: { label: string }): boolean {
  return ['Address', 'Path'].includes(label);
}

function short({ title, summary, connection, options, ...view }: InteractionView, chars: number): InteractionView {
  return {
    ...{ ...view, title: shorten(title, chars), summary: shorten(summary, chars) },
    ...{ connection: shorten(connection, chars), options: options.map((option) => shorten(option, chars)) },
  };
}
