import type { AssistantMessageEvent, Message, ToolCall } from '@earendil-works/pi-ai';
import { isPlainObject } from '../../../../shared/plain-object.ts';

/**
 * The history with calls that every provider takes. A model can make one that none does, such as of a tool that does not
 * exist, and each later request would repeat it and be refused.
 */
export function withValidCalls(messages: readonly Message[]): Message[] {
  return messages.map((message) => {
    if (message.role === 'toolResult') return { ...message, toolName: validName(message.toolName) };
    if (message.role !== 'assistant') return message;
    const content = message.content.map((part) =>
      part.type === 'toolCall'
        ? { ...part, name: validName(part.name), arguments: validArguments(part.arguments) }
        : part,
    );
    return { ...message, content };
  });
}

/**
 * The events of an answer whose calls all have ids of their own, which are then `taken`. Some models count their calls
 * anew in each answer, and the second call would get the result of the first.
 */
export async function* withOwnCallIds(
  events: AsyncIterable<AssistantMessageEvent>,
  taken: Set<string>,
): AsyncGenerator<AssistantMessageEvent> {
  for await (const event of events) {
    if (event.type !== 'done') {
      yield event;
      continue;
    }
    const content = event.message.content.map((part) => {
      if (part.type !== 'toolCall') return part;
      let { id } = part;
      for (let count = 2; taken.has(id); count++) id = `${part.id}_${count}`;
      taken.add(id);
      return { ...part, id };
    });
    yield { ...event, message: { ...event.message, content } };
  }
}

function validName(name: string): string {
  return name.replace(/[^\w-]/g, '_').slice(0, 64) || '_';
}

function validArguments(value: unknown): ToolCall['arguments'] {
  if (!isPlainObject(value)) return {};
  return JSON.parse(JSON.stringify(value), (_key, it) => (typeof it === 'string' ? it.toWellFormed() : it));
}
