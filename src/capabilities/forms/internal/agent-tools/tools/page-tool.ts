import Type, { type Static, type TSchema } from 'typebox';
import type { ToolResult } from '../../../../../platform/tool-base/index.ts';
import type { FillRun } from '../fill-run.ts';
import { ZivraHarnessTool } from '../harness-tool.ts';

export const NoParams = Type.Object({});

/** A tool that works on a page. Without one the call fails, whatever the tool makes of other failures. */
export abstract class PageTool<Parameters extends TSchema> extends ZivraHarnessTool<Static<Parameters>> {
  abstract override readonly parameters: Parameters;
  readonly privacy: { scrubResult: boolean; maskImages: boolean; optionalImages?: boolean } = {
    scrubResult: true,
    maskImages: true,
  };

  protected abstract act(params: Static<Parameters>, fill: FillRun, signal: AbortSignal): Promise<ToolResult>;

  async run(params: Static<Parameters>, fill: FillRun, signal: AbortSignal): Promise<ToolResult> {
    await fill.bridge.init();
    return this.act(params, fill, signal);
  }
}
