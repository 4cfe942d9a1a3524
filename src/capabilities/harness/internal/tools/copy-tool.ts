import type { ModelTool } from '../../../../platform/tool-base/index.ts';

/** A copy that keeps the tool's class. `execute` stays with the original, whose private fields no copy has. */
export function copyTool(tool: ModelTool, changes: Partial<ModelTool> = {}): ModelTool {
  const copy: ModelTool = Object.create(Object.getPrototypeOf(tool));
  return Object.assign(copy, tool, { execute: tool.execute.bind(tool) }, changes);
}
