import type { AssistantMessage, Message } from '@earendil-works/pi-ai';

/** Thoughts of these are sealed for the account that had them. */
const SEALED = /responses$/;

/**
 * The history without the thoughts for which a provider would refuse it, and the chat with it. None can end an answer, as
 * after a tool to whose result the model had nothing to add. Sealed ones stay only within the newest turn: before it nobody
 * needs them, and the chat may have moved to another account.
 */
export function withUsableThoughts(history: readonly Message[], api: string): Message[] {
  const newestQuestion = history.findLastIndex(({ role }) => role === 'user');
  return history.map((message, index) => {
    if (message.role !== 'assistant') return message;
    const isOver = index < newestQuestion;
    if (SEALED.test(api) && isOver) return withoutSealed(message);
    return { ...message, content: message.content.slice(0, message.content.findLastIndex(isNoThought) + 1) };
  });
}

/** Of another model, the library also leaves out the ids that belong to the thoughts. */
function withoutSealed(message: AssistantMessage): AssistantMessage {
  return { ...message, model: '', content: message.content.filter(isNoThought) };
}

function isNoThought({ type }: AssistantMessage['content'][number]): boolean {
  return type !== 'thinking';
}
