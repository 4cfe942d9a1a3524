import type { ModelTool } from '../../../../../platform/tool-base/index.ts';
import { ChooseTool, FillFieldsTool, FillFieldTool, GetOptionsTool, ScanFormTool } from './field-tools.ts';
import { DoneTool, SubmitTool, UpdatePanelTool } from './finishing-tools.ts';
import {
  ClickTool,
  DetectFormFrameTool,
  OpenUrlTool,
  PressKeyTool,
  ScreenshotTool,
  ScrollToTool,
  SnapshotTool,
} from './page-tools.ts';
import { UploadFilesTool } from './upload-files-tool.ts';

/** In the order in which the model reads of them. They keep nothing between calls, so all runs share them. */
export const FILL_TOOLS: readonly ModelTool[] = [
  new ScanFormTool(),
  new SnapshotTool(),
  new GetOptionsTool(),
  new DetectFormFrameTool(),
  new FillFieldTool(),
  new FillFieldsTool(),
  new ChooseTool(),
  new UploadFilesTool(),
  new ClickTool(),
  new PressKeyTool(),
  new ScrollToTool(),
  new OpenUrlTool(),
  new ScreenshotTool(),
  new UpdatePanelTool(),
  new SubmitTool(),
  new DoneTool(),
];
