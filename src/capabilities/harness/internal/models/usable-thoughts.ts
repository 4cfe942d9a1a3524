import type { Api, AssistantMessage, Message, Model } from '@earendil-works/pi-ai';

/** Thoughts of these are sealed for the account that had them. */
const SEALED = /responses$/;
/** With the others, the last thought may hold the signature of a call before it. */
const REFUSES_LAST = /^anthropic|responses$/;

/**
 * The history without the thoughts for which a provider would refuse it, and the chat with it. None can end an answer, as
 * after a tool to whose result the model had nothing to add. Sealed ones stay only within the newest turn: before it nobody
 * needs them, and the chat may have moved to another account. Those of another model would arrive as plain text, with what
 * was private in them.
 */
export function withUsableThoughts(history: readonly Message[], model: Model<Api>): Message[] {
  const newestQuestion = history.findLastIndex(({ role }) => role === 'user');
  return history.map((message, index) => {
    if (message.role !== 'assistant') return message;
    const { content } = message;
    const isOwn = message.provider === model.provider && message.api === model.api && message.model === model.id;
    // Of another model, the library also leaves out the ids that belong to the thoughts.
    if (!isOwn || (SEALED.test(model.api) && index < newestQuestion)) {
      return { ...message, model: '', content: content.filter(({ type }) => type !== 'thinking') };
    }
    if (!REFUSES_LAST.test(model.api)) return message;
    return { ...message, content: content.slice(0, content.findLastIndex(saysSomething) + 1) };
  });
}

function saysSomething(part: AssistantMessage['content'][number]): boolean {
  return part.type === 'text' ? part.text.trim() !== '' : part.type !== 'thinking';
}
