/*
 * Fills, uploads to and reads back the questions of an Ashby form, inside the page through the
 * bridge. The generic actions do the ordinary work; the code here adds the yes/no button pair,
 * lists that take several answers, and a wait between steps. A question is found by its box, the
 * element whose data-field-path equals the target id. Since an answer makes the page build the
 * form again, elements are looked up by selector at each step and not held across one.
 */
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import type { FillActionEnv, FillPlanItem } from '../../fill-tools/fill-actions.ts';
import { splitAnswers } from '../../fill-tools/select.ts';
import { attributeSelector } from '../css-text.ts';
import type { AdapterAction, FieldTarget, FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS } from '../generic-actions.ts';
import { readAnswer, readFileName } from '../widgets/index.ts';
import {
  clickYesNoNode,
  findFileUploadTargetsNode,
  readGroupNode,
  readPlainValueNode,
  readYesNoNode,
  waitForQuietNode,
} from './actions.page.js';

const YES_WORDS = ['yes', 'true', 'checked', 'y', '1'];
const NO_WORDS = ['no', 'false', 'unchecked', 'n', '0'];

export const ashbySelect: AdapterAction = async (env, item, target) => {
  if (target?.widget === 'yesno') return selectYesNo(env, item, target);
  const isMultiple = target?.selectionMode === 'multiple'; // the list itself does not tell
  // With the options Git, Make and Ninja, "Git, Ninja" becomes first = Git and others = [Ninja]. A
  // single-choice value goes through whole, because an answer such as "Portland, Oregon" has a
  // comma of its own.
  const [first = '', ...others] = isMultiple ? splitAnswers(item.value, target.options ?? []) : [item.value];
  let result = await GENERIC_ACTIONS.select(env, { ...item, value: first }, target);
  for (const value of others) {
    // The last pick has the form rebuilt, so the next one must wait or it would work on a list
    // about to vanish.
    await ashbySettle(env.bridge);
    result = await GENERIC_ACTIONS.select(env, { ...item, value }, target);
  }
  // Holds the outcome of the last pick; an earlier pick that throws ends the loop before this.
  return result;
};

/** Pressing the button that is pressed already would take the answer back. */
async function selectYesNo(env: FillActionEnv, item: FillPlanItem, target: FieldTarget) {
  const { bridge, signal } = env;
  const { id, label } = target;
  const box = attributeSelector('data-field-path', id);
  const name = JSON.stringify(label);
  const word = item.value.trim().toLowerCase();
  // " TRUE " is trimmed and lowered to "true" and gives yes; "maybe" is in neither list and throws
  // before the page is touched.
  const option = YES_WORDS.includes(word) ? 'yes' : NO_WORDS.includes(word) ? 'no' : null;
  if (!option) throw new Error(`Could not map the value to Yes/No for ${name}`);
  signal?.throwIfAborted();
  if ((await bridge.evaluate(readYesNoNode, box)) !== option) {
    if (!(await bridge.evaluate(clickYesNoNode, { box, option }))) {
      throw new Error(`Could not find the ${option} button for ${name}`);
    }
    await ashbySettle(bridge);
    // The click is only believed once the rebuilt page shows the wanted button as pressed.
    if ((await bridge.evaluate(readYesNoNode, box)) !== option) {
      throw new Error(`Could not confirm the selection for ${name}`);
    }
  }
  return { actualValue: option === 'yes' ? 'Yes' : 'No' };
}

export const ashbyUploadTargets: FormAdapter['uploadTargets'] = async (bridge) => {
  const inputs = ((await bridge.evaluate(findFileUploadTargetsNode)) ?? []) as { path: string; label: string }[];
  return inputs.map(({ path, label }) => {
    return { refId: path, label, css: `${attributeSelector('data-field-path', path)} input[type="file"]` };
  });
};

/** The page makes its form anew after each answer. */
export async function ashbySettle(bridge: BrowserBridge): Promise<void> {
  await bridge.evaluate(waitForQuietNode);
}

export const ashbyReadValue: NonNullable<FormAdapter['readValue']> = async (bridge, target) => {
  const { id, role, css, backendId, widget, optionTargets } = target;
  const box = attributeSelector('data-field-path', id);
  if (role === 'file') return css ? readFileName(bridge, css) : '';
  // Order matters from here on: groups and button pairs are read through their box, and a yes/no
  // question is also filled by the select action, so it has to be caught before the select branch.
  if (optionTargets) return ((await bridge.evaluate(readGroupNode, box)) as string | undefined) ?? '';
  if (widget === 'yesno') {
    const option = await bridge.evaluate(readYesNoNode, box);
    return option === 'yes' ? 'Yes' : option === 'no' ? 'No' : '';
  }
  if (role === 'select' && backendId !== undefined) return readAnswer(bridge, backendId);
  return css ? (((await bridge.evaluate(readPlainValueNode, css)) as string | undefined) ?? '') : '';
};
