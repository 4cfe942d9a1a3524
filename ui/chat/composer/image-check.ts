/*
 * Turns the results of image checks into words: a label with a tone for one image, and one notice
 * for all the attached images together. The two constants stand in for a result while a check runs
 * or when it has failed.
 */
import type { ImageCheckResult } from '../../../src/shared/platform-contracts/image-check.ts';
import { counted } from '../counted.ts';

const NOTHING_FOUND = { hiddenText: 0, hiddenFaces: 0, facesChecked: false };
export const IMAGE_CHECK_CHECKING: ImageCheckResult = { state: 'checking', ...NOTHING_FOUND };
export const IMAGE_CHECK_FAILED: ImageCheckResult = { state: 'failed', reason: 'failed', ...NOTHING_FOUND };

export interface ImageCheckLabel {
  text: string;
  tone: 'checking' | 'ok' | 'failed';
  note?: string;
}

export function imageCheckLabel({ state, reason, hiddenText, hiddenFaces }: ImageCheckResult): ImageCheckLabel {
  if (state === 'checking') return { text: 'Checking image…', tone: 'checking' };
  if (state === 'ready') {
    // Texts and faces are added up, so 2 texts and 1 face count as 3 details.
    const hidden = hiddenText + hiddenFaces;
    return { text: hidden ? `${counted(hidden, 'detail')} hidden` : 'Nothing private found', tone: 'ok' };
  }
  const text =
    reason === 'too_large'
      ? 'Too large to check'
      : reason === 'unavailable'
        ? 'Not checked on this computer'
        : 'Could not check this image';
  return { text, tone: 'failed', note: 'Not shown to the AI' };
}

/** What this computer can check, as far as the attached images have shown it. */
export function imageCheckNotice(results: ImageCheckResult[]): string | null {
  if (results.length === 0) return null;
  // One unavailable result decides the notice, even beside images that were checked.
  if (results.some(({ reason }) => reason === 'unavailable')) {
    return 'Images are not checked on this computer. They are attached as files only.';
  }
  // Looks at ready results only, because a running or failed check also carries facesChecked
  // false.
  return results.some(({ state, facesChecked }) => state === 'ready' && !facesChecked)
    ? 'Text in images is checked on this computer. Faces are not.'
    : 'Text and faces in images are checked on this computer.';
}
