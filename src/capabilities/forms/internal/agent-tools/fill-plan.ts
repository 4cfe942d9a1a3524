import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { RowState } from '../../../../shared/fill-panel.ts';
import type { FillActionEnv, FillPlanItem, FillResult } from '../fill-tools/fill-actions.ts';
import type { FieldTarget } from '../form-adapters/form-adapter.ts';
import { genericReadValue } from '../form-adapters/generic-actions.ts';
import type { FieldIndex } from './field-index.ts';
import type { FillRun } from './fill-run.ts';

const DWELL_MS = 450;
const SETTLE_MS = 350;

const log = createLogger('fill');

/**
 * Fills one field after the other, at a pace that the user can follow, and looks whether the page has kept each answer.
 * A field that fails stops none of the others.
 */
export async function executeFillPlan(
  fill: FillRun,
  index: FieldIndex,
  items: readonly FillPlanItem[],
  signal: AbortSignal,
): Promise<FillResult[]> {
  const dwell = dwellMs();
  const results: FillResult[] = [];
  for (const item of items) {
    report(fill, item, 'active');
    await sleep(dwell, undefined, { signal });
    const result = await fillOne(fill, index, item, signal, Math.min(SETTLE_MS, dwell));
    results.push(result);
    reportResult(fill, index, item, result);
  }
  return results;
}

async function fillOne(
  fill: FillRun,
  index: FieldIndex,
  item: FillPlanItem,
  signal: AbortSignal,
  settleMs: number,
): Promise<FillResult> {
  const { field, action, value } = item;
  const { bridge, candidate, instructions } = fill;
  const { adapter } = index;
  const settle = () => (adapter.settle ? adapter.settle(bridge) : sleep(settleMs, undefined, { signal }));
  const env: FillActionEnv = {
    ...{ bridge, signal, toolCallId: 'fill-plan' },
    ctx: { instructions, profile: candidate.enriched() },
  };
  try {
    await index.check(); // the user may have gone on meanwhile
    const target = item.id === undefined ? undefined : index.target(item.id);
    if (item.id !== undefined && !target) throw new Error('the page has changed since the scan — re-scan the form');
    const { actualValue = value } = await adapter.actions[action](env, item, target);
    await settle();
    signal.throwIfAborted();
    const kept = await keptValue(fill, index, item, target, actualValue);
    return { field, action, ok: true, actualValue: kept };
  } catch (error) {
    signal.throwIfAborted();
    const message = errorMessage(error);
    log.warn(`fill item failed (field=${field}, action=${action}): ${message}`);
    await settle();
    return { field, action, ok: false, error: message };
  }
}

/** Many pages build a form anew after each answer, and some then put back what it held before. */
async function keptValue(
  { bridge }: FillRun,
  { adapter }: FieldIndex,
  item: FillPlanItem,
  target: FieldTarget | undefined,
  actualValue: string,
): Promise<string> {
  const isOption = item.optionBackendId !== undefined; // others may be chosen beside it
  const hasReader = target && adapter.readValue && !isOption;
  const read = hasReader ? adapter.readValue!(bridge, target) : genericReadValue(bridge, item);
  const value = await read.catch((error: unknown) => {
    log.warn(`readValue failed (field=${item.field}): ${errorMessage(error)}`);
    return null;
  });
  const left = item.action === 'upload' ? basename(actualValue) : actualValue;
  if (value !== null && (isOption ? value !== '' : fold(value) === fold(left))) return isOption ? left : value;
  throw new Error(`the page did not keep the answer for ${JSON.stringify(item.field)} — re-scan the form`);
}

/** Widgets put spaces and marks into what they are given. */
function fold(text: string): string {
  return text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');
}

function dwellMs(): number {
  const set = process.env.ZIVRA_FILL_DWELL_MS?.trim();
  const dwell = set ? Number(set) : DWELL_MS;
  return Number.isFinite(dwell) && dwell >= 0 ? dwell : DWELL_MS;
}

function reportResult(fill: FillRun, index: FieldIndex, item: FillPlanItem, result: FillResult): void {
  const isFile = item.action === 'upload';
  if (result.ok) {
    const value = isFile ? basename(result.actualValue) : result.actualValue;
    report(fill, item, 'filled', { value, note: isFile ? 'file' : (index.target(item.id ?? '')?.role ?? item.action) });
  } else report(fill, item, 'error', { value: '', note: result.error });
}

/** The panel is the user's own, so it may hold values. */
function report({ panel }: FillRun, { id, field }: FillPlanItem, state: RowState, rest = {}): void {
  panel([{ op: 'fields', fields: [{ id: id ?? field, label: field, state, ...rest }] }]);
}
