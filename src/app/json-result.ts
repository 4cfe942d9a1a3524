/*
 * Wraps a value as a tool result holding its JSON text.
 */
import type { ToolResult } from '../platform/tool-base/index.ts';

export function jsonResult(value: unknown): ToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(value) }], details: {} };
}
