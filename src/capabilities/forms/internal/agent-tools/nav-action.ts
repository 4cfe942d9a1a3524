import type { BrowserBridge } from '../browser-bridge.port.ts';
import { extractQuotedLabel, parseInteractiveElements } from '../mapper/snapshot-lines.ts';
import type { FillRun, NavAction } from './fill-run.ts';
import { countFieldsNode } from './nav-action.page.js';

const SUBMIT_RE = /\b(?:submit|apply|send application|finish)\b/i;
const NEXT_RE = /\b(?:next|continue|review|save and continue)\b/i;

interface Button {
  label: string;
  refId: string;
}

/** The button that sends the page's form, or else the one that leads on in it. */
export async function findNavAction(bridge: BrowserBridge): Promise<NavAction | null> {
  const buttons = parseInteractiveElements(await bridge.snapshot(true))
    .filter(({ normalized }) => /^button\b/i.test(normalized))
    .map(({ line, refId }) => ({ label: extractQuotedLabel(line) ?? '', refId }));
  for (const [type, pattern] of [['submit', SUBMIT_RE] as const, ['next', NEXT_RE] as const]) {
    const found = await findButton(
      bridge,
      buttons.filter(({ label }) => pattern.test(label)),
    );
    if (found) return { type, ...found };
  }
  return null;
}

/** Of several, the one of the largest form: a page can have an "Apply" above its form that only leads there. */
async function findButton(bridge: BrowserBridge, buttons: readonly Button[]) {
  const found = await Promise.all(
    buttons.map(async ({ label, refId }) => {
      const { backendNodeId: backendId } = await bridge.resolveSnapshotRef!(Number(refId.slice('@e'.length)));
      return { label, backendId, fields: Number(await bridge.callOnRef(backendId, countFieldsNode)) };
    }),
  );
  const [best] = found.toSorted((a, b) => b.fields - a.fields);
  return best && { label: best.label, backendId: best.backendId };
}

/** The button that only `submit` may press: once a form was scanned, the user is asked before it is sent. */
export async function findGuardedButton({ bridge, index }: FillRun): Promise<NavAction | null> {
  const fields = await index();
  await fields.check();
  if (fields.targets().length === 0) return null;
  const found = await findNavAction(bridge);
  return found?.type === 'submit' ? found : null;
}
