import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { Undo } from '../../types.ts';
import type { Protocol } from '../contract.ts';

export interface FilmOptions {
  width: number;
  height: number;
  maxFrameRate: number;
}

/** What the engine answers while a page takes the place of another. */
const BETWEEN_PAGES = /not attached to an active page/i;
const RETRY_MS = 50;
/** So long after its last picture a page is at rest. */
const REST_MS = 150;

/**
 * Has the page drawn over a session of its own: an outside client of the page switches domains off in the other one.
 * The engine draws ahead by one picture, and the next once one is answered, which so sets the pace. What changes meanwhile it
 * leaves out, so a page that then rests is drawn once more.
 */
export function film(
  protocol: Protocol,
  targetId: string,
  take: (jpeg: string) => Promise<void> | void,
  { width: maxWidth, height: maxHeight, maxFrameRate }: FilmOptions,
): Undo {
  const undo: Undo[] = [];
  let isOver = false;
  let next = 0;
  let last = '';
  let unanswered = 0;
  let isMissing = false;
  let resting: NodeJS.Timeout | undefined;
  const start = async () => {
    const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
    undo.push(() => void protocol.send('Target.detachFromTarget', { sessionId }).catch(() => {})); // the page is gone
    if (isOver) return;
    // Every frame: with every second one, a page at rest gives none at all. With a lower quality, what moves looks different
    // in every picture, and a video of a page that scrolls takes seven times as much.
    const format = { format: 'jpeg', quality: 85, everyNthFrame: 1 } as const;
    const draw = async () => {
      while (!isOver) {
        try {
          return await protocol.send('Page.startScreencast', { ...format, maxWidth, maxHeight }, sessionId);
        } catch (error) {
          if (!BETWEEN_PAGES.test(String(error))) throw error;
          await sleep(RETRY_MS);
        }
      }
    };
    const drawAnew = async () => {
      await protocol.send('Page.stopScreencast', undefined, sessionId).catch(() => {});
      await draw().catch(() => {}); // the page is gone
    };
    undo.push(() => clearTimeout(resting));
    undo.push(
      protocol.listen(sessionId, async ({ method, params }) => {
        // Begun while the page was crashed, the pictures of one at rest may never come.
        if (method === 'Inspector.targetReloadedAfterCrash') await drawAnew();
        if (method !== 'Page.screencastFrame') return;
        const { data, sessionId: frame } = params;
        clearTimeout(resting);
        isMissing ||= ++unanswered > 1 && data !== last;
        last = data;
        next = Math.max(performance.now(), next + 1000 / maxFrameRate);
        await nextTurn(); // to read it has held main for as long as to hand it on will
        if (isOver) return;
        await Promise.resolve(take(data)).catch(() => {});
        const answer = () => {
          if (isOver) return;
          protocol.send('Page.screencastFrameAck', { sessionId: frame }, sessionId).catch(() => {});
          if (--unanswered > 0 || !isMissing) return;
          resting = setTimeout(() => {
            isMissing = false;
            void drawAnew();
          }, REST_MS);
        };
        setTimeout(answer, Math.max(0, next - performance.now()));
      }),
    );
    // Not waited for: a crashed page refuses it once it is loaded again, and is drawn from then on all the same.
    protocol.send('Page.enable', {}, sessionId).catch(() => {});
    protocol.send('Inspector.enable', undefined, sessionId).catch(() => {});
    await draw();
  };
  const end = () => {
    isOver = true;
    for (const step of undo.splice(0)) step();
  };
  start()
    .catch(() => {}) // the page is gone
    .finally(() => isOver && end());
  return end;
}
