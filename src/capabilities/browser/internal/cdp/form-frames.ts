import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import { isWebUrlAllowed } from '../../../../shared/web/web-url.ts';
import { detectPageType } from '../shared/page-type.ts';
import type { ActivePage } from './active-page.ts';
import type { OopifFrame } from './sessions.ts';

/** A frame with fewer fields than this holds no form. */
export const MIN_FORM_FIELDS = 3;

const POLL_MS = 250;

/** Consent and the like are real fields, so checkboxes and radio buttons count. */
const COUNT_VISIBLE_FORM_FIELDS_EXPR = `[...document.querySelectorAll(
  'input:not([type=hidden], [type=submit], [type=button], [type=reset], [type=image]), select, textarea, [role=combobox]',
)].filter((element) => element.getClientRects().length > 0).length`;

const log = createLogger('browser');

/** How many fields a user could fill in the frame. A frame that cannot tell has none. */
export async function countFields({ transport, sessions }: ActivePage, frameId: string, sessionId?: string) {
  try {
    const contextId = sessions.contextFor(frameId, sessionId);
    // Without a context the engine counts in the session's main frame.
    const isMain = sessionId !== undefined || contextId !== undefined || frameId === (await sessions.mainFrameId());
    if (!isMain) return 0;
    const command = { expression: COUNT_VISIBLE_FORM_FIELDS_EXPR, returnByValue: true, contextId };
    const { result } = await transport.send('Runtime.evaluate', command, sessionId);
    return Number(result.value ?? 0);
  } catch {
    return 0;
  }
}

/** Whether the main frame shows so many fields in time. */
export async function waitForFormFields(page: ActivePage, min: number, timeoutMs: number): Promise<boolean> {
  const deadline = Date.now() + timeoutMs;
  while (true) {
    const mainFrameId = await page.sessions.mainFrameId().catch(() => null);
    if (mainFrameId !== null && (await countFields(page, mainFrameId)) >= min) return true;
    if (Date.now() >= deadline) return false;
    await sleep(POLL_MS);
  }
}

/** The first frame of another site that holds a form. */
export async function findFormFrame(page: ActivePage): Promise<OopifFrame | null> {
  for (const frame of page.sessions.oopifFrames()) {
    const fields = await countFields(page, frame.frameId, frame.sessionId);
    if (fields < MIN_FORM_FIELDS) continue;
    log.debug(`focusFormFrame: candidate OOPIF with ${fields} form fields`);
    return frame;
  }
  return null;
}

/** The address of the frame whose form is better read as a page of its own. */
export async function findFormToPromote(page: ActivePage): Promise<string | null> {
  const [first, ...others] = await page.sessions.frames();
  const main = first?.sessionId === undefined ? first : undefined;
  const mainFields = main ? await countFields(page, main.frameId) : 0;
  const candidates = main ? others : [first, ...others];

  let best: { url: string; fields: number; isAts: boolean } | null = null;
  for (const frame of candidates) {
    if (!frame || !isWebUrlAllowed(frame.url)) continue;
    const fields = await countFields(page, frame.frameId, frame.sessionId);
    if (fields < MIN_FORM_FIELDS) continue;
    const isAts = detectPageType(frame.url).type === 'ats-form';
    const isBetter = !best || (isAts === best.isAts ? fields > best.fields : isAts);
    if (isBetter) best = { url: frame.url, fields, isAts };
  }
  if (!best || (!best.isAts && best.fields <= mainFields)) {
    log.debug(`promote: no form iframe beats the main frame (main=${mainFields}); scanning as-is`);
    return null;
  }
  const counts = `ats=${best.isAts}, fields=${best.fields}, main=${mainFields}`;
  log.info(`promote: selected form iframe (${counts}); navigating top-level`);
  return best.url;
}
