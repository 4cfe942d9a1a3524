import type { ToolResult } from './model-tool.ts';

/** A result that the model reads as JSON. */
export function toolText(payload: unknown): ToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(payload) }] };
}
