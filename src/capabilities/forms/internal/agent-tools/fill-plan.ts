import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { RowState } from '../../../../shared/fill-panel.ts';
import { normalizeName } from '../../../../shared/normalize-name.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { isSameText } from '../fill-tools/field-text.ts';
import type { FillActionEnv, FillPlanItem, FillResult } from '../fill-tools/fill-actions.ts';
import { unhighlightFieldNode } from '../fill-tools/type.page.js';
import type { AdapterAction, FieldTarget } from '../form-adapters/form-adapter.ts';
import { genericReadValue } from '../form-adapters/generic-actions.ts';
import { readAnswer } from '../form-adapters/widgets/index.ts';
import { createPrivateLogger } from '../private-log.ts';
import type { FieldIndex } from './field-index.ts';
import type { FillRun } from './fill-run.ts';
import { heldPage } from './held-page.ts';
import { takeChosenSender } from './sending-guard.page.js';

const DWELL_MS = 450;
const SETTLE_MS = 350;
/** A page that hangs keeps its marks. */
const CLEAN_UP_MS = 1_000;

const log = createPrivateLogger('fill');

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
  const plan = {
    fill,
    index,
    signal,
    page: heldPage(fill.bridge, index, signal),
    settleMs: Math.min(SETTLE_MS, dwell),
  };
  const results: FillResult[] = [];
  for (const item of items) {
    signal.throwIfAborted();
    report(fill, item, 'active');
    await pause(dwell, signal);
    results.push(await fillOne(plan, item));
    reportResult(fill, index, item, results.at(-1)!);
  }
  if (items.length > 1) await lookAgain(plan, items, results);
  return results;
}

interface Plan {
  fill: FillRun;
  index: FieldIndex;
  signal: AbortSignal;
  /** As the actions work on it. */
  page: BrowserBridge;
  settleMs: number;
}

async function fillOne(plan: Plan, item: FillPlanItem): Promise<FillResult> {
  const { fill, index, signal } = plan;
  const { field, action } = item;
  try {
    const { actualValue: answer = item.value, advice } = await act(plan, item).finally(() => settle(plan));
    await index.requireDocument();
    const actualValue = await keptValue(plan, item, answer);
    if (actualValue !== null) return { field, action, ok: true, actualValue, ...(advice && { advice }) };
    throw new Error(notKept(item));
  } catch (error) {
    signal.throwIfAborted();
    const message = errorMessage(error);
    log.warn(`fill item failed (field=${field}, action=${action}): ${message}`);
    return { field, action, ok: false, error: message };
  } finally {
    if (action === 'type') await Promise.race([unhighlight(fill.bridge, item), sleep(CLEAN_UP_MS)]);
  }
}

/** Gives the answer that the page should hold then, if that is not the value itself. */
async function act(plan: Plan, item: FillPlanItem): ReturnType<AdapterAction> {
  const { fill, index, signal, page } = plan;
  await index.requireDocument(); // the user may have gone on meanwhile
  await page.evaluate(takeChosenSender); // the user's wish was for the answers as they were
  const env: FillActionEnv = { bridge: page, signal, profile: fill.candidate.enriched() };
  const value = await valueBesideCode(plan, item);
  return index.adapter.actions[item.action](env, { ...item, value }, targetOf(index, item));
}

/** Many forms take no telephone number with the country's code where the list just before it has that. */
async function valueBesideCode({ index, page }: Plan, { id, action, value }: FillPlanItem): Promise<string> {
  const targets = index.targets();
  const at = targets.findIndex((it) => it.id === id);
  const list = targets[at - 1];
  const isNumber = action === 'type' && /^\+[\d\s().-]{7,}$/.test(value) && targets[at]?.widget !== 'phone';
  if (!isNumber || list?.action !== 'select' || list.backendId === undefined) return value;
  const shown = await readAnswer(page, list.backendId).catch(() => ''); // the page may have taken the list away
  const [code] = /\+\d+/.exec(shown) ?? [];
  return code && value.startsWith(code) ? value.slice(code.length).replace(/^[\s.-]+/, '') : value;
}

/** Many pages build a form anew after each answer, and some then put back what it held before. */
async function settle({ index, signal, page, settleMs }: Plan): Promise<void> {
  if (!index.adapter.settle) await pause(settleMs, signal);
  else await index.adapter.settle(page).catch((error: unknown) => log.warn(`settle failed: ${errorMessage(error)}`));
}

/** The answer as the page shows it, or null when it holds another one. */
async function keptValue({ index, page }: Plan, item: FillPlanItem, answer: string): Promise<string | null> {
  const { field, action, optionBackendId } = item;
  const target = targetOf(index, item);
  const { readValue } = index.adapter;
  // Beside an option others may be chosen, and in place of its input a page may show the name of a file.
  const isPart = optionBackendId !== undefined || action === 'upload';
  const read = target && readValue && !isPart ? readValue(page, target) : genericReadValue(page, item);
  const value = await read.catch((error: unknown) => {
    log.warn(`readValue failed (field=${field}): ${errorMessage(error)}`);
    return '';
  });
  if (action === 'type') return isSameText(value, answer) ? value : null;
  const wanted = normalizeName(action === 'upload' ? basename(answer) : answer);
  const isAmong = action === 'select' && `, ${normalizeName(value)}, `.includes(`, ${wanted}, `);
  return isAmong || normalizeName(value) === wanted ? value : null;
}

/** A later answer can take an earlier one away. Fields that are no longer there were filled all the same. */
async function lookAgain(plan: Plan, items: readonly FillPlanItem[], results: FillResult[]): Promise<void> {
  const { fill, index, signal } = plan;
  for (const [at, item] of items.entries()) {
    const { field, action, id, backendId, optionBackendId } = item;
    const [result, element] = [results[at]!, optionBackendId ?? backendId];
    const isLost = async () => {
      if ((await index.currentElement(element!)) === null) return false;
      return (await keptValue(plan, item, result.ok ? result.actualValue : '')) === null;
    };
    if (!result.ok || action === 'upload' || id === undefined || element === undefined) continue;
    const isGone = await isLost().catch(() => false);
    signal.throwIfAborted();
    if (!isGone) continue;
    results[at] = { field, action, ok: false, error: notKept(item) };
    reportResult(fill, index, item, results[at]);
  }
}

function notKept({ field }: FillPlanItem): string {
  return `the page did not keep the answer for ${JSON.stringify(field)} — re-scan the form`;
}

function targetOf(index: FieldIndex, { id }: FillPlanItem): FieldTarget | undefined {
  return id === undefined ? undefined : index.target(id);
}

/** On the page itself, since this has to be done after the end of the run, too. */
async function unhighlight(bridge: BrowserBridge, { backendId }: FillPlanItem): Promise<void> {
  const onField = backendId !== undefined && bridge.callOnRef(backendId, unhighlightFieldNode);
  await Promise.allSettled([onField, bridge.evaluate(unhighlightFieldNode)]); // either may be gone
}

async function pause(ms: number, signal: AbortSignal): Promise<void> {
  await sleep(ms, undefined, { signal }).catch(() => signal.throwIfAborted());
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
    report(fill, item, 'filled', { value, note: isFile ? 'file' : (targetOf(index, item)?.role ?? item.action) });
  } else report(fill, item, 'error', { value: '', note: result.error });
}

/** The panel is the user's own, so it may hold values. */
function report({ panel }: FillRun, { id, field }: FillPlanItem, state: RowState, rest = {}): void {
  panel([{ op: 'fields', fields: [{ id: id ?? field, label: field, state, ...rest }] }]);
}
