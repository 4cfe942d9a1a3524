/*
 * Reads back what a field holds, by a way chosen from its role and from the ids in its target. The
 * order of the checks matters: a file is found by `css` and a group by the ids of its options, so
 * both come before the check that `backendId` exists.
 */
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { readInputValueNode } from '../fill-tools/type.page.js';
import type { FieldTarget } from './form-adapter.ts';
import { readAnswer, readChecked, readChosenNode, readFileName } from './widgets/index.ts';

/** The answer that the page holds for a field, as people see it there. "" for none. */
export async function readTarget(bridge: BrowserBridge, target: FieldTarget): Promise<string> {
  const { role, css, backendId, optionTargets } = target;
  const ask = async (id: number, read: () => unknown) =>
    ((await bridge.callOnRef(id, read)) as string | undefined) ?? '';
  if (role === 'file') return css ? readFileName(bridge, css) : '';
  if (optionTargets) {
    const texts = await Promise.all([...optionTargets.values()].map((id) => ask(id, readChosenNode)));
    // Empty texts drop out: `['', 'Go', 'Rust']` gives `Go, Rust`, in the order of the options.
    return texts.filter(Boolean).join(', ');
  }
  if (backendId === undefined) return '';
  if (role === 'checkbox') return String(await readChecked(bridge, backendId));
  return role === 'select' ? readAnswer(bridge, backendId) : ask(backendId, readInputValueNode);
}
