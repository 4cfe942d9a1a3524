import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import { endsWithin } from '../../../../shared/ends-within.ts';
import { isWebUrlAllowed } from '../../../../shared/web/web-url.ts';
import type { ActivePage } from './active-page.ts';
import { COUNT_VISIBLE_FORM_FIELDS_EXPR } from './page-functions.page.js';
import { detectPageType } from './page-type.ts';
import type { OopifFrame } from './sessions.ts';

/** A frame with fewer fields than this holds no form. */
export const MIN_FORM_FIELDS = 3;

const POLL_MS = 250;
/** A frame that hangs, such as an advertisement, holds up no form. */
const COUNT_LIMIT_MS = 5_000;

const log = createLogger('browser');

/** How many fields a user could fill in the frame. A frame that cannot tell has none. */
export async function countFields(page: ActivePage, frameId: string, sessionId?: string): Promise<number> {
  const fields = count(page, frameId, sessionId).catch(() => 0);
  return (await endsWithin(COUNT_LIMIT_MS, fields)) ? fields : 0;
}

/** Whether the main frame shows so many fields in time. */
export async function waitForFormFields(page: ActivePage, min: number, timeoutMs: number): Promise<boolean> {
  const deadline = Date.now() + timeoutMs;
  while (true) {
    const mainFrameId = await page.sessions.mainFrameId().catch(() => null);
    if (mainFrameId !== null && (await countFields(page, mainFrameId)) >= min) return true;
    if (Date.now() >= deadline || !page.transport.attached) return false;
    await sleep(POLL_MS);
  }
}

/** The first frame of another site that holds a form. */
export async function findFormFrame(page: ActivePage): Promise<OopifFrame | null> {
  const counts = page.sessions.oopifFrames().map((frame) => ({
    frame,
    counting: countFields(page, frame.frameId, frame.sessionId),
  }));
  for (const { frame, counting } of counts) {
    const fields = await counting;
    // It may have left while an earlier one was waited for.
    if (fields < MIN_FORM_FIELDS || !page.sessions.ownerOf(frame.sessionId)) continue;
    log.debug(`focusFormFrame: candidate OOPIF with ${fields} form fields`);
    return frame;
  }
  return null;
}

/** The address of the frame whose form is better read as a page of its own, if there is one. */
export async function findFormToPromote(page: ActivePage): Promise<string | null> {
  const frames = await page.sessions.frames();
  const main = frames[0]?.sessionId === undefined ? frames[0] : undefined;
  const candidates = frames.filter((frame) => frame !== main && isWebUrlAllowed(frame.url));
  const [mainFields = 0, ...fields] = await Promise.all([
    main && countFields(page, main.frameId),
    ...candidates.map((frame) => countFields(page, frame.frameId, frame.sessionId)),
  ]);
  const [best] = candidates
    .map(({ url }, index) => ({ url, fields: fields[index] ?? 0 }))
    .filter((form) => form.fields >= MIN_FORM_FIELDS)
    .map((form) => ({ ...form, isAts: detectPageType(form.url).type === 'ats-form' }))
    .sort((a, b) => Number(b.isAts) - Number(a.isAts) || b.fields - a.fields);
  if (!best || (!best.isAts && best.fields <= mainFields)) {
    log.debug(`promote: no form iframe beats the main frame (main=${mainFields}); scanning as-is`);
    return null;
  }
  const counts = `ats=${best.isAts}, fields=${best.fields}, main=${mainFields}`;
  log.info(`promote: selected form iframe (${counts}); navigating top-level`);
  return best.url;
}

async function count({ transport, sessions }: ActivePage, frameId: string, sessionId?: string): Promise<number> {
  const contextId = sessions.contextFor(frameId, sessionId);
  // Without a context the engine counts in the session's main frame.
  const isMain = sessionId !== undefined || contextId !== undefined || frameId === (await sessions.mainFrameId());
  if (!isMain) return 0;
  const command = { expression: COUNT_VISIBLE_FORM_FIELDS_EXPR, returnByValue: true, contextId };
  const { result } = await transport.send('Runtime.evaluate', command, sessionId);
  return Number(result.value ?? 0);
}
