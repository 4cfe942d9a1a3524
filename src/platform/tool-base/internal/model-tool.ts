import type { TSchema } from 'typebox';
import type { ToolContext } from './run-resource.ts';

export interface TextPart {
  type: 'text';
  text: string;
}

export interface ImagePart {
  type: 'image';
  /** Base64. */
  data: string;
  mimeType: string;
}

export interface ToolResult {
  content: (TextPart | ImagePart)[];
  details?: unknown;
}

/** A tool as the agent toolkit calls it. What `execute` throws reaches the model as the text of a failed call. */
export interface ModelTool {
  name: string;
  label: string;
  description: string;
  parameters: TSchema;
  /** Runs before the arguments are checked against `parameters`. */
  prepareArguments?(args: unknown): unknown;
  /** Puts back private values that the tool knows in another spelling than the profile's. All others follow after it. */
  // biome-ignore lint/suspicious/noExplicitAny: as for `execute`
  restoreArguments?(params: any): unknown;
  execute(
    toolCallId: string,
    // Each tool knows the arguments that its own schema admits.
    // biome-ignore lint/suspicious/noExplicitAny: see above
    params: any,
    onUpdate: (partial: ToolResult) => void,
    toolContext: ToolContext,
    invocation: unknown,
    context: { readonly abortSignal: AbortSignal | undefined },
  ): Promise<ToolResult>;
}
