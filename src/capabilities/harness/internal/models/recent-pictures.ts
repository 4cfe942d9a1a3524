import type { ImageContent, Message, TextContent } from '@earendil-works/pi-ai';
import { PICTURE_LIMIT_LENGTH } from '../../../../shared/size-limits.ts';

/**
 * A picture takes one place, or one for each MiB. Between 10 and 20 places are filled: the strictest provider takes
 * 32 MB, and large pictures only as long as there are at most 20. The oldest make room in steps, so that it mostly knows
 * the beginning of a request from the last one.
 */
const STEP = 10;
const LEFT_OUT: TextContent = { type: 'text', text: '[A picture stood here. It is too old or too large to be shown.]' };

/**
 * The history without its older pictures. Those that have come since the model's last answer stay before all others,
 * then those of the user's newest message. Both stay as long as there is any room.
 */
export function withRecentPictures(messages: readonly Message[]): Message[] {
  const lastAnswer = messages.findLastIndex(({ role }) => role === 'assistant');
  const newestQuestion = messages.findLastIndex(({ role }) => role === 'user');
  const rank = (index: number) => (index > lastAnswer ? 2 : index === newestQuestion ? 1 : 0);
  const pictures = messages
    .flatMap((message, index) => picturesOf(message).map((picture) => ({ picture, rank: rank(index) })))
    .filter(({ picture }) => picture.data.length <= PICTURE_LIMIT_LENGTH)
    .sort((a, b) => a.rank - b.rank);

  const places = ({ data }: ImageContent) => Math.max(1, data.length / 2 ** 20);
  const taken = pictures.reduce((sum, { picture }) => sum + places(picture), 0);
  const excess = (Math.floor(taken / STEP) - 1) * STEP;
  let left = taken;
  const shown = new Set<unknown>();
  for (const { picture, rank } of pictures) {
    const makesRoom = rank === 0 ? left > taken - excess : left > 2 * STEP;
    if (makesRoom) left -= places(picture);
    else shown.add(picture);
  }
  return messages.map((message) => {
    if (picturesOf(message).every((picture) => shown.has(picture))) return message;
    const content = (message.content as object[]).map((part) =>
      isPicture(part) && !shown.has(part) ? LEFT_OUT : part,
    );
    return { ...message, content } as Message;
  });
}

function picturesOf({ content }: Message): ImageContent[] {
  return typeof content === 'string' ? [] : (content as object[]).filter(isPicture);
}

function isPicture(part: object): part is ImageContent {
  return 'type' in part && part.type === 'image';
}
