/*
 * Finds the newest user message, skipping what follows it, and reduces it to its joined text and
 * number of images, or to empty text and zero.
 */
import type { Context } from '@earendil-works/pi-ai';

export interface UserMessage {
  text: string;
  images: number;
}

export function lastUserMessage({ messages }: Context): UserMessage {
  const content = messages.findLast(({ role }) => role === 'user')?.content ?? '';
  if (typeof content === 'string') return { text: content, images: 0 };
  return {
    text: content.map((part) => (part.type === 'text' ? part.text : '')).join(''),
    images: content.filter(({ type }) => type === 'image').length,
  };
}
