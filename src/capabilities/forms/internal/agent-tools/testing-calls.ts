import type { ToolResult } from '../../../../platform/tool-base/index.ts';
import { fillRunRequest, type PrivateFillRun } from './fill-run.ts';
import { FILL_TOOLS } from './tools/index.ts';

/** Calls a tool as an agent run does. */
export async function callTool(run: PrivateFillRun, name: string, params: object = {}): Promise<ToolResult> {
  const tool = FILL_TOOLS.find((it) => it.name === name)!;
  return tool.execute('call', params, () => {}, fillRunRequest(run).context!, null, { abortSignal: undefined });
}

/** What the model reads as JSON. */
export async function answerOf(...call: Parameters<typeof callTool>): Promise<unknown> {
  const [part] = (await callTool(...call)).content;
  return part?.type === 'text' && JSON.parse(part.text);
}
