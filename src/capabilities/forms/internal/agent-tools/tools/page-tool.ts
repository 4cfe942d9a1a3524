import Type, { type Static, type TSchema } from 'typebox';
import type { ImagePart, ToolResult } from '../../../../../platform/tool-base/index.ts';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { withPrivateLog } from '../../private-log.ts';
import { type FillRun, scrubText } from '../fill-run.ts';
import { ZivraHarnessTool } from '../harness-tool.ts';
import { readContentType } from '../nav-action.page.js';
import { ResultScrubber } from '../privacy/result-scrubber.ts';

export const NoParams = Type.Object({});

/** In its place the run puts a masked picture of the page, so that no tool has to take a bare one. */
export const PAGE_PICTURE: ImagePart = { type: 'image', data: '', mimeType: 'image/png' };

const ABOUT_DIALOGS =
  'Only the user can answer a confirm or a prompt, while the page is shown to them. On a hidden page it is cancelled at once: ask the user to show the page, then try again.';

/** Does something to the page, and gives what the model has to know if the page then asks its user. */
export async function withDialogs(bridge: BrowserBridge, action: () => Promise<unknown>): Promise<object> {
  const dialogs = await bridge.dialogsDuring(action);
  return dialogs.length > 0 ? { dialogs, about_dialogs: ABOUT_DIALOGS } : {};
}

/** The engine shows a PDF in a frame that nothing reaches, and in pictures it is black, as if it were hidden. */
export async function refusePdf(bridge: BrowserBridge): Promise<void> {
  if ((await bridge.evaluateIsolated(readContentType)) !== 'application/pdf') return;
  throw new Error('This page is a PDF, which you cannot read. Tell the user so.');
}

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
