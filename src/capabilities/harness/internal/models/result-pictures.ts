import type { ImageContent, Message, ToolResultMessage } from '@earendil-works/pi-ai';

/**
 * The history for Google, which wants the results of parallel calls in one turn: the library puts pictures behind the result
 * that has them, and so between two results. They all go into the last one.
 */
export function withPicturesLast(history: readonly Message[]): Message[] {
  let waiting: ImageContent[] = [];
  return history.map((message, index) => {
    if (message.role !== 'toolResult') return message;
    const pictures = message.content.filter((it) => it.type === 'image');
    const others = message.content.filter((it) => it.type !== 'image');
    waiting.push(...pictures);
    if (history[index + 1]?.role === 'toolResult') return withContent(message, others);
    const all = waiting;
    waiting = [];
    return withContent(message, [...others, ...all]);
  });
}

function withContent(message: ToolResultMessage, content: ToolResultMessage['content']): ToolResultMessage {
  return { ...message, content: content.length > 0 ? content : [{ type: 'text', text: '(a picture, shown below)' }] };
}
