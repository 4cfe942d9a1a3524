/*
 * Builds tool rows and assistant messages for tests, with finished, well-formed calls as the
 * default.
 */
import type { ChatToolRow, MessageView } from '../../../src/shared/sdk/index.ts';

/** A finished call as the chat records it. */
export function toolRow(name: string, input: object, output: object, fields: Partial<ChatToolRow> = {}): ChatToolRow {
  const details = { name, input: JSON.stringify(input, null, 2), output: JSON.stringify(output) };
  // The fields come last, so a test can replace any default, even the details as a whole.
  return { id: '1', service: 'Service', summary: 'Did it', state: 'done', details, ...fields };
}

export function answer(id: string, tools: ChatToolRow[], text = ''): MessageView {
  return { id, role: 'assistant', text, tools, interactionIds: [], error: null, createdAt: 0 };
}
