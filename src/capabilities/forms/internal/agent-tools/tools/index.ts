import type { ModelTool } from '../../../../../platform/tool-base/index.ts';
import {
  ClickTool,
  DetectFormFrameTool,
  OpenUrlTool,
  PressKeyTool,
  ScreenshotTool,
  ScrollToTool,
  SnapshotTool,
} from './page-tools.ts';

/** In the order in which the model reads of them. They keep nothing between calls, so all runs share them. */
export const FILL_TOOLS: readonly ModelTool[] = [
  new SnapshotTool(),
  new DetectFormFrameTool(),
  new ClickTool(),
  new PressKeyTool(),
  new ScrollToTool(),
  new OpenUrlTool(),
  new ScreenshotTool(),
];
