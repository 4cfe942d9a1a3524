/*
 * Adds to the generic actions what a Greenhouse form needs for its phone number and its two
 * uploads. Typing falls back to the generic action when the target is no phone widget or has no
 * backend id, and uploads fall back to the probe when neither file input is there.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { focusInputNode, reactAwareFillNode } from '../../fill-tools/type.page.js';
import { attributeSelector } from '../css-text.ts';
import type { AdapterAction, FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS } from '../generic-actions.ts';
import { probeHiddenFileInputs, readPhone, SELECT_ALL } from '../widgets/index.ts';
import { presentNode } from './actions.page.js';

const PHONE_SETTLE_MS = 250;
const UPLOAD_TARGETS = [
  { refId: 'resume', label: 'Resume/CV', css: attributeSelector('id', 'resume') },
  { refId: 'cover_letter', label: 'Cover Letter', css: attributeSelector('id', 'cover_letter') },
];

/** The field for a phone number writes it in its own way, beside a list of countries. */
export const greenhouseType: AdapterAction = async (env, item, target) => {
  const { bridge, signal } = env;
  const { value, backendId: id } = item;
  if (target?.widget !== 'phone' || id === undefined) return GENERIC_ACTIONS.type(env, item, target);
  const read = async () => {
    // The widget gets time to rewrite the number before it is read. An abort ends the wait with an
    // error.
    await sleep(PHONE_SETTLE_MS, undefined, { signal });
    return readPhone(bridge, id, value);
  };
  await bridge.callOnRef(id, reactAwareFillNode, value);
  let actualValue = await read();
  // Second try with real key presses. Everything is selected first, so that the number replaces
  // what the first try left.
  if (actualValue === null && (await bridge.callOnRef(id, focusInputNode))) {
    await bridge.keyboardPress(SELECT_ALL);
    await bridge.keyboardType(value);
    actualValue = await read();
  }
  if (actualValue === null) throw new Error(`Could not confirm the typed value for ${JSON.stringify(target.label)}`);
  return { actualValue };
};

export const greenhouseUploadTargets: FormAdapter['uploadTargets'] = async (bridge) => {
  const selectors = UPLOAD_TARGETS.map(({ css }) => css);
  const present = (await bridge.evaluate(presentNode, selectors)) as boolean[];
  // presentNode answers in the order of the selectors, so the index pairs each answer with its
  // target.
  const own = UPLOAD_TARGETS.filter((_, at) => present[at]);
  return own.length > 0 ? own : probeHiddenFileInputs(bridge); // forms of others can look like one of these
};
