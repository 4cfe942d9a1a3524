import Type, { type Static } from 'typebox';
import { closed } from '../sdk/schemas.ts';
import { chatText } from './chat-text.ts';

/** An exact phrase of the visible answer, and the exact quote of a page that supports it. */
const citation = closed({ answer: chatText(2, 500), sourceUrl: chatText(8, 4096), quote: chatText(2, 500) });
export type ChatCitation = Static<typeof citation>;

/** An empty list clears the report. */
export const chatCitationsSchema = closed({ citations: Type.Array(citation, { maxItems: 8 }) });
export type ChatCitations = Static<typeof chatCitationsSchema>;
