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

/** A field that was filled, with its real value: neither the model nor a log may see it. */
export interface FillInstruction {
  label: string;
  snapshotLabel: string;
  refId: string;
  /** Empty when the control was not addressed by a selector. */
  css: string;
  action: 'fill' | 'select' | 'upload' | 'check';
  value: string;
  isRadio: boolean;
  isButtonGroup: boolean;
  /** What the page made of the value. */
  actualValue: string;
}

export interface FillExecutionContext {
  /** Each action adds what it has done. */
  instructions: FillInstruction[];
  /** The applicant's profile, with the answers that follow from others. */
  profile?: Readonly<Record<string, unknown>>;
}

/** What an action works with. */
export interface FillActionEnv {
  bridge: BrowserBridge;
  ctx: FillExecutionContext;
  toolCallId: string;
  signal?: AbortSignal;
}

/** The error names the field and counts, never the value. */
export type FillResult = { field: string; action: FieldAction } & (
  | { ok: true; actualValue: string }
  | { ok: false; error: string }
);

/** What is the same in most records of a filled field. */
export function instructionFor(
  label: string,
  rest: Pick<FillInstruction, 'action' | 'value' | 'actualValue'> & Partial<FillInstruction>,
): FillInstruction {
  return { label, snapshotLabel: label, refId: label, css: '', isRadio: false, isButtonGroup: false, ...rest };
}
