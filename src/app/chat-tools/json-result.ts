/*
 * Wraps a value as a tool result with empty `details`.
 */
import { type ToolResult, toolText } from '../../platform/tool-base/index.ts';

export function jsonResult(value: unknown): ToolResult {
  return { ...toolText(value), details: {} };
}
