import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FieldAction } from '../form-adapters/form-adapter.ts';

/** One field to fill, with its real value: neither the model nor a log may see it. */
export interface FillPlanItem {
  /** Absent where the field is addressed by its label. */
  id?: string;
  /** Its label. */
  field: string;
  action: FieldAction;
  value: string;
  backendId?: number;
  css?: string;
  /** The control of the chosen option, in a group. */
  optionBackendId?: number;
}

/** What an action works with. */
export interface FillActionEnv {
  bridge: BrowserBridge;
  /** The applicant's, with the answers that follow from others. */
  profile: Readonly<Record<string, unknown>>;
  signal?: AbortSignal;
}

/** The error names the field and counts, never the value. `advice`: what to know about what the field holds. */
export type FillResult = { field: string; action: FieldAction } & (
  | { ok: true; actualValue: string; advice?: string }
  | { ok: false; error: string }
);
