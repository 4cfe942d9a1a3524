import type { BrowserBridge } from '../browser-bridge.port.ts';
import { extractQuotedLabel, parseInteractiveElements } from '../mapper/snapshot-lines.ts';
import type { FillRun, NavAction } from './fill-run.ts';
import { fieldsOfButtonNode } from './nav-action.page.js';

const SUBMIT_RE = /\b(?:submit|apply|send application|finish)\b/i;
const NEXT_RE = /\b(?:next|continue|review|save and continue)\b/i;

/**
 * The button that sends the page's largest form, or else the one that leads on in it. A page can have an "Apply" above its
 * form that only leads there, and a search with a button of its own.
 */
export async function findNavAction(bridge: BrowserBridge): Promise<NavAction | null> {
  const buttons = parseInteractiveElements(await bridge.snapshot(true)).flatMap(({ line, normalized, refId }) => {
    const label = /^button\b/i.test(normalized) ? extractQuotedLabel(line) : null;
    const type = label && typeOf(label);
    return type ? [{ type, label, ref: Number(refId.slice('@e'.length)) }] : [];
  });
  const found = await Promise.all(
    buttons.map(async ({ type, label, ref }) => {
      const { backendNodeId: backendId } = await bridge.resolveSnapshotRef!(ref);
      const fields = (await bridge.callOnRef(backendId, fieldsOfButtonNode)) as { count: number; isOwn: boolean };
      return {
        action: { type, label, backendId },
        rank: [fields.count, Number(fields.isOwn), Number(type === 'submit')],
      };
    }),
  );
  const [best] = found.toSorted((a, b) => compare(b.rank, a.rank));
  return best?.action ?? null;
}

function typeOf(label: string): NavAction['type'] | null {
  if (SUBMIT_RE.test(label)) return 'submit';
  return NEXT_RE.test(label) ? 'next' : null;
}

/** By the first place in which they differ. */
function compare(a: readonly number[], b: readonly number[]): number {
  return a.map((it, at) => it - b[at]!).find((difference) => difference !== 0) ?? 0;
}

/** The button that only `submit` may press: once a form was scanned, the user is asked before it is sent. */
export async function findGuardedButton({ bridge, index }: FillRun): Promise<number | null> {
  if (!(await (await index()).isScanned())) return null;
  const found = await findNavAction(bridge);
  return found?.type === 'submit' ? found.backendId : null;
}
