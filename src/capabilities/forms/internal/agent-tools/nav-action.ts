import type { BrowserBridge } from '../browser-bridge.port.ts';
import { extractQuotedLabel, parseInteractiveElements } from '../snapshot-text/snapshot-lines.ts';
import type { FillRun } from './fill-run.ts';
import { fieldsOfButtonNode, placeInFormNode } from './nav-action.page.js';

/** The control that leads on from a form. */
interface NavAction {
  type: 'submit' | 'next';
  backendId: number;
}

const SUBMIT_RE = /\b(?:submit|apply|send application|finish)\b/i;
/** Also where it sends by a script, beside a button such as "Add another". An "Apply" there may be for a discount. */
const SENDING_RE = /\b(?:submit|send application|finish)\b/i;
const NEXT_RE = /\b(?:next|continue|review|save and continue)\b/i;
/** A message. What is sent to the user instead, such as a code, belongs to filling the form. */
const SEND_RE = /\bsend\b(?!.*\b(?:code|link)\b)/i;

/** What makes a button lead on from a form. What comes first counts more. */
const REASONS = ['submit', 'next', 'send', 'default'] as const;
type Reason = (typeof REASONS)[number];

/**
 * The button that sends the page's largest form, or else the one that leads on in it. A page can have an "Apply" above its
 * form that only leads there, and a search with a button of its own.
 */
export async function findNavAction(bridge: BrowserBridge): Promise<NavAction | null> {
  const buttons = parseInteractiveElements(await bridge.snapshot(true)).flatMap(({ line, normalized, refId }) => {
    const label = /^button\b/i.test(normalized) ? extractQuotedLabel(line) : null;
    return label ? [{ label, ref: Number(refId.slice('@e'.length)) }] : [];
  });
  const found = await Promise.all(
    buttons.map(async ({ label, ref }) => {
      const { backendNodeId: backendId } = await bridge.resolveSnapshotRef(ref);
      const place = await bridge.callOnRef(backendId, placeInFormNode);
      const reason = reasonIn(label) ?? (place === 'default' ? place : null);
      if (!reason || (place === 'beside' && !SENDING_RE.test(label) && !SEND_RE.test(label))) return [];
      const fields = (await bridge.callOnRef(backendId, fieldsOfButtonNode)) as { count: number; isOwn: boolean };
      const action: NavAction = { type: reason === 'next' ? 'next' : 'submit', backendId };
      return [{ action, rank: [fields.count, Number(fields.isOwn), -REASONS.indexOf(reason)] }];
    }),
  );
  const [best] = found.flat().toSorted((a, b) => compare(b.rank, a.rank));
  return best?.action ?? null;
}

function reasonIn(label: string): Reason | null {
  if (SUBMIT_RE.test(label)) return 'submit';
  if (NEXT_RE.test(label)) return 'next';
  return SEND_RE.test(label) ? 'send' : null;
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
