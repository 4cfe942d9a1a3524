import { setTimeout as sleep } from 'node:timers/promises';
import { instructionFor } from '../../fill-tools/fill-actions.ts';
import { reactAwareFillNode, unhighlightFieldNode } from '../../fill-tools/type.page.js';
import type { AdapterAction, FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS, genericReadOptions } from '../generic-actions.ts';
import {
  attach,
  blurControl,
  closeCountryDropdown,
  closeOpenOverlays,
  focusSelectNode,
  readChecked,
  readFileName,
  readPhoneDigits,
  SELECT_ALL,
} from '../widgets/index.ts';
import { presentNode, readCommittedLabelsNode, readPlainValueNode } from './actions.page.js';

const PHONE_SETTLE_MS = 250;
const LABEL_SEPARATOR = ' | ';
const UPLOAD_TARGETS = [
  { refId: 'resume', label: 'Resume/CV', css: '[id="resume"]' },
  { refId: 'cover_letter', label: 'Cover Letter', css: '[id="cover_letter"]' },
];

/** One answer after the other, where a question takes several. */
export const greenhouseSelect: AdapterAction = async (env, item, target) => {
  const { bridge } = env;
  const wanted = target?.selectionMode === 'multiple' ? splitMultiValue(item.value, target.options) : [item.value];
  const id = target?.backendId ?? item.backendId;
  let actualValue = '';
  for (const value of wanted) {
    await closeOpenOverlays(bridge); // an open list of countries takes the keys
    if (id !== undefined && (await committedLabels(bridge, id)).includes(value)) continue;
    ({ actualValue = '' } = await GENERIC_ACTIONS.select(env, { ...item, value }, target));
  }
  const labels = id === undefined ? [] : await committedLabels(bridge, id);
  return { actualValue: labels.join(LABEL_SEPARATOR) || actualValue };
};

/** Values joined by ", ", of which one can be an option with a comma of its own. */
export function splitMultiValue(value: string, options: readonly string[] = []): string[] {
  const byLength = options.toSorted((a, b) => b.length - a.length);
  const found: string[] = [];
  let rest = value.trim();
  while (rest !== '') {
    const option = byLength.find((it) => rest === it || rest.startsWith(`${it}, `)) ?? rest.split(', ', 1)[0]!;
    found.push(option.trim());
    rest = rest.slice(option.length).replace(/^,\s*/, '');
  }
  return found.filter(Boolean);
}

export const greenhouseUpload: AdapterAction = async ({ bridge, ctx }, { field, value, css: ofItem }, target) => {
  const css = target?.css ?? ofItem ?? (/resume/i.test(field) ? UPLOAD_TARGETS[0]!.css : undefined);
  if (!css) throw new Error(`Could not resolve the upload control for ${JSON.stringify(field)}`);
  await attach(bridge, css, [value]);
  const actualValue = (await readFileName(bridge, css)) || value;
  ctx.instructions.push(instructionFor(field, { css, action: 'upload', value, actualValue }));
  return { actualValue };
};

/** The phone field writes a number in its own way, and keeps the keyboard until it is left. */
export const greenhouseType: AdapterAction = async (env, item, target) => {
  if (target?.widget !== 'phone') return GENERIC_ACTIONS.type(env, item, target);
  const { bridge, ctx, signal } = env;
  const { label } = target;
  const id = target.backendId ?? item.backendId;
  if (id === undefined) throw new Error(`Could not resolve the phone control for ${JSON.stringify(label)}`);
  const wanted = item.value.replace(/\D/g, '');
  const read = async () => matchDigits(await readPhoneDigits(bridge, id), wanted);
  signal?.throwIfAborted();
  try {
    await bridge.callOnRef(id, reactAwareFillNode, item.value);
    await sleep(PHONE_SETTLE_MS);
    let actualValue = await read();
    if (actualValue === null) {
      signal?.throwIfAborted();
      await bridge.callOnRef(id, focusSelectNode);
      await bridge.keyboardPress(SELECT_ALL);
      await bridge.keyboardType(item.value);
      actualValue = await read();
    }
    await blurControl(bridge, id);
    await closeCountryDropdown(bridge, id);
    if (actualValue === null) throw new Error(`Could not confirm the typed value for ${JSON.stringify(label)}`);
    ctx.instructions.push(instructionFor(label, { action: 'fill', value: item.value, actualValue }));
    return { actualValue };
  } finally {
    await bridge.callOnRef(id, unhighlightFieldNode).catch(() => {}); // it is gone
  }
};

/** The digits of the page, unless they differ in more than a country code. */
export function matchDigits(onPage: string, wanted: string): string | null {
  const isSame = onPage === wanted || (wanted !== '' && onPage.endsWith(wanted));
  return isSame || (onPage !== '' && wanted.endsWith(onPage)) ? onPage : null;
}

export const greenhouseReadOptions: FormAdapter['readOptions'] = async (bridge, target, label) => {
  await closeOpenOverlays(bridge);
  const options = await genericReadOptions(bridge, target, label);
  await bridge.keyboardPress('Escape');
  return options;
};

export const greenhouseUploadTargets: FormAdapter['uploadTargets'] = async (bridge) => {
  const present = (await bridge.evaluate(
    presentNode,
    UPLOAD_TARGETS.map(({ css }) => css),
  )) as boolean[];
  return UPLOAD_TARGETS.filter((_, at) => present[at]);
};

export const greenhouseReadValue: NonNullable<FormAdapter['readValue']> = async (bridge, target) => {
  const { role, css, backendId, widget } = target;
  if (role === 'file') return css ? readFileName(bridge, css) : '';
  if (backendId === undefined) return '';
  if (widget === 'react-select') return (await committedLabels(bridge, backendId)).join(LABEL_SEPARATOR);
  if (role === 'checkbox' || role === 'radio') return String(await readChecked(bridge, backendId));
  if (widget === 'phone') return readPhoneDigits(bridge, backendId);
  return ((await bridge.callOnRef(backendId, readPlainValueNode)) as string | undefined) ?? '';
};

async function committedLabels(bridge: Parameters<typeof readFileName>[0], id: number): Promise<string[]> {
  return ((await bridge.callOnRef(id, readCommittedLabelsNode)) as string[] | undefined) ?? [];
}
