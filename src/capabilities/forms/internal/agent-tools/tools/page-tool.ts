import Type, { type Static, type TSchema } from 'typebox';
import type { ImagePart, ToolResult } from '../../../../../platform/tool-base/index.ts';
import { withPrivateLog } from '../../private-log.ts';
import { type FillRun, scrubText } from '../fill-run.ts';
import { ZivraHarnessTool } from '../harness-tool.ts';
import { ResultScrubber } from '../privacy/result-scrubber.ts';

export const NoParams = Type.Object({});

/** In its place the run puts a masked picture of the page, so that no tool has to take a bare one. */
export const PAGE_PICTURE: ImagePart = { type: 'image', data: '', mimeType: 'image/png' };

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
    let scrubber: ResultScrubber | undefined;
    const redact = (text: string) => {
      scrubber ??= ResultScrubber.fromProfile(fill.candidate);
      return scrubText(scrubber, text);
    };
    return withPrivateLog(redact, () => this.act(params, fill, signal));
  }
}
