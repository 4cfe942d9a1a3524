/*
 * Lets tests call the tools by name, with the fill and the privacy of one run in the context that
 * a tool gets. `startTestRun` makes that run for a single bridge, and `answerOf` goes through
 * `callTool` and parses the reply.
 */
import type { ToolResult } from '../../../../platform/tool-base/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FieldIndex } from './field-index.ts';
import type { PrivateFillRun } from './fill-run.ts';
import type { ProfileRecord } from './profile/candidate-profile.ts';
import { createTabFillRun } from './tab-fill-run.ts';
import { FILL_TOOLS } from './tools/index.ts';

/** A run on one page. `index`: in the place of its own. */
export function startTestRun(bridge: BrowserBridge, profile: ProfileRecord = {}, index?: FieldIndex): PrivateFillRun {
  const source = { current: async () => ({ tabId: 'tab', bridge }) };
  const run = createTabFillRun({ source, profile, signal: new AbortController().signal });
  if (!index) return run;
  // `pin()` would hand out a fill with the run's own index, and a call would then pass by the one
  // given here. So it is left out of the copy.
  const { pin: _, ...fill } = run.fill;
  return { ...run, fill: { ...fill, index: async () => index } };
}

/** Calls a tool as an agent run does. */
export async function callTool(
  { fill, privacy }: PrivateFillRun,
  name: string,
  params: object = {},
): Promise<ToolResult> {
  const tool = FILL_TOOLS.find((it) => it.name === name)!;
  return tool.execute('call', params, () => {}, { fill, fillPrivacy: privacy }, null, { abortSignal: undefined });
}

/** What the model reads as JSON. */
export async function answerOf(...call: Parameters<typeof callTool>): Promise<unknown> {
  const [part] = (await callTool(...call)).content;
  // Gives false when the first part is no text, and ignores parts after it, such as the picture of
  // a scan.
  return part?.type === 'text' && JSON.parse(part.text);
}
