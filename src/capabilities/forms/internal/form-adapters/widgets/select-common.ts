import { setTimeout as sleep } from 'node:timers/promises';

export const SELECT_ALL = process.platform === 'darwin' ? 'Meta+a' : 'Control+a';
/** How long a list may take to appear. */
const MENU_TIMEOUT_MS = 8_000;
const POLL_INTERVAL_MS = 150;

/** Whether the text has these words one after the other: "Male" is not in "Female". */
export function hasWords(text: string, words: string): boolean {
  if (words === '') return false;
  return new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(words)}(?![\\p{L}\\p{N}])`, 'u').test(text);
}

/** Reads again until the answer will do, or the time is up. Gives the last answer. */
export async function poll<Answer>(
  read: () => Promise<Answer>,
  isEnough: (answer: Answer, last: Answer | undefined) => boolean,
  {
    signal,
    limitMs = MENU_TIMEOUT_MS,
    intervalMs = POLL_INTERVAL_MS,
  }: { signal?: AbortSignal | undefined; limitMs?: number; intervalMs?: number } = {},
): Promise<Answer> {
  const deadline = Date.now() + limitMs;
  let last: Answer | undefined;
  while (true) {
    signal?.throwIfAborted();
    const answer = await read();
    if (isEnough(answer, last) || Date.now() >= deadline) return answer;
    last = answer;
    await sleep(intervalMs);
  }
}
