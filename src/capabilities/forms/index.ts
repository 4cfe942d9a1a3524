export { PageChangedError } from './internal/agent-tools/privacy-shutter.ts';
export { restoreHidden } from './internal/agent-tools/result-scrubber.ts';
export type { DrivenTab, TabSource } from './internal/agent-tools/tab-fill-run.ts';
export { createTabFillRun } from './internal/agent-tools/tab-fill-run.ts';
export { FILL_TOOLS } from './internal/agent-tools/tools/index.ts';
export type { BrowserBridge } from './internal/browser-bridge.port.ts';
export { scanSnapshotToFields } from './internal/scan/snapshot-fields.ts';
