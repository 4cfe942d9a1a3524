export { callRequestKey } from './internal/call-request-key.ts';
export { type AcquiredRun, CapabilityHarnessTool, type ToolPrivacy } from './internal/capability-harness-tool.ts';
export { MaskedImagePolicy, markMasked as attestCheckedImage } from './internal/masked-images.ts';
export type { ImagePart, ModelTool, TextPart, ToolResult } from './internal/model-tool.ts';
export { NoRuntimeError } from './internal/no-runtime-error.ts';
export { redactJsonText } from './internal/redact-json-text.ts';
export { auditCapture, redactionAuditEnabled } from './internal/redaction-audit.ts';
export type { RunPrivacy } from './internal/run-privacy.ts';
export type { RunResource, ToolContext } from './internal/run-resource.ts';
