export type { LendFile } from './internal/agent-tools/file-match.ts';
export { PageChangedError } from './internal/agent-tools/privacy/privacy-shutter.ts';
export { restoreHidden } from './internal/agent-tools/privacy/result-scrubber.ts';
export type { DrivenTab, TabSource } from './internal/agent-tools/tab-fill-run.ts';
export { createTabFillRun } from './internal/agent-tools/tab-fill-run.ts';
export { FILL_TOOLS } from './internal/agent-tools/tools/index.ts';
export type { BrowserBridge } from './internal/browser-bridge.port.ts';
export { COVER_LETTER, RESUME } from './internal/form-adapters/widgets/index.ts';
export { scanSnapshotToFields } from './internal/snapshot-text/snapshot-fields.ts';
