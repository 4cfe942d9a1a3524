import type { ToolkitMessage } from '../toolkit/toolkit.ts';

type FieldOf<Message> = Message extends unknown ? keyof Message : never;
type Part = Exclude<Extract<ToolkitMessage, { role: 'user' | 'assistant' }>['content'], string>[number];

// What providers and the toolkit wrote for themselves. The history would no longer fit together if a user's name
// changed the name of a tool, and providers refuse changed signatures.
const MESSAGE_PROTOCOL: ReadonlySet<string> = new Set([
  'role',
  'api',
  'provider',
  'model',
  'responseModel',
  'responseId',
  'providerThinkingLevel',
  'stopReason',
  'rawStopReason',
  'deferred',
  'toolCallId',
  'toolName',
  'toolsAdded',
  'toolsRemoved',
  'customType',
  'fromId',
] satisfies FieldOf<ToolkitMessage>[]);
const PART_PROTOCOL: ReadonlySet<string> = new Set([
  'type',
  'id',
  'name',
  'namespace',
  'textSignature',
  'thinkingSignature',
  'thoughtSignature',
] satisfies FieldOf<Part>[]);

type Copy = <T>(value: T) => T;

/**
 * A copy in which `copy` has redacted all that is no protocol. Arguments of tools are what the model itself wrote, so
 * `copyArguments` need not look for images there: one like an image would end the conversation.
 */
export function redactedMessage(message: ToolkitMessage, copy: Copy, copyArguments: Copy): ToolkitMessage {
  return mapFields(message, (name, value) => {
    if (MESSAGE_PROTOCOL.has(name)) return value;
    return name === 'content' && Array.isArray(value) ? value.map(redactedPart) : copy(value);
  });

  function redactedPart(part: Part): Part {
    if (part.type === 'image') return copy(part);
    if (part.type === 'thinking' && part.thinkingSignature) return part; // the signature also covers the text
    return mapFields(part, (name, value) => {
      if (PART_PROTOCOL.has(name)) return value;
      return name === 'arguments' ? copyArguments(value) : copy(value);
    });
  }
}

function mapFields<T extends object>(object: T, change: (name: string, value: unknown) => unknown): T {
  return Object.fromEntries(Object.entries(object).map(([name, value]) => [name, change(name, value)])) as T;
}
