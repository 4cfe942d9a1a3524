import { splitAttachments } from '../../../shared/chat/attachments.ts';

const TITLE_LENGTH = 60;

/** The title of a conversation, made from its first message. A long one ends between two words if it can. */
export function conversationTitle(message: string): string {
  const { text, files } = splitAttachments(message);
  const title = (text || (files[0]?.name ?? ''))
    .replace(/\s+/gu, ' ')
    .replace(/\p{Cc}/gu, '')
    .replace(/ {2,}/g, ' ')
    .trim();
  if (title === '') return 'New chat';
  if (title.length <= TITLE_LENGTH) return title;
  const lastSpace = title.slice(0, TITLE_LENGTH + 1).lastIndexOf(' ');
  return title.slice(0, lastSpace > 0 ? lastSpace : TITLE_LENGTH).replace(/[\uD800-\uDBFF]$/, '');
}
