import type { AppCard } from '../../platform/ingress/remote/index.ts';
import { fitList, shorten, withShorterTexts } from './fit.ts';

const NAME_CHARS = [100, 40, 20];
/** What a page holds beside its cards, at its longest. */
const REST = { nextCursor: '0'.repeat(40), revision: Number.MAX_SAFE_INTEGER };

/** Names are shortened first. Then as many cards as fit a message. */
export function fitCards(cards: readonly AppCard[]): AppCard[] {
  const { apps } = withShorterTexts(NAME_CHARS, (chars) => ({
    ...REST,
    apps: cards.map((card) => ({ ...card, name: shorten(card.name, chars) })),
  }));
  return fitList(REST, 'apps', apps).apps;
}
