export type { ImagePart, ModelTool, TextPart, ToolResult } from './internal/model-tool.ts';
export type { RunResource, ToolContext } from './internal/run-resource.ts';
