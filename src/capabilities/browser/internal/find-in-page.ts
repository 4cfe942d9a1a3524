import { readFileSync } from 'node:fs';
import { EntryError } from '../../../platform/registry/index.ts';
import { endsWithin } from '../../../shared/ends-within.ts';
import type { FindRequest, FindResult } from '../../../shared/interface/find-in-page.ts';
import type { Page } from '../../../shell/types.ts';

const SCRIPT = readFileSync(new URL('./find-in-page.page.js', import.meta.url), 'utf8');
/** A page that is not held up answers earlier, whatever it holds. */
const ANSWER_LIMIT_MS = 10_000;
/** Later, the user is at something else by now. A page that hangs would swallow what they type. */
const FOCUS_LIMIT_MS = 1_000;

/** Marks the matches in the page and shows one of them. An answer that a later request has overtaken counts none. */
export async function findInPage(page: Page, { text, move }: Omit<FindRequest, 'tabId'>): Promise<FindResult> {
  const call = `(() => { ${SCRIPT}\nreturn findInPage(${JSON.stringify({ text, move })}); })()`;
  const answer = page.runScript(call, { isOnlyLook: true });
  if (move === 'leave' && (await endsWithin(FOCUS_LIMIT_MS, answer))) page.focus();
  if (!(await endsWithin(ANSWER_LIMIT_MS, answer))) throw new EntryError('unavailable', 'The page does not answer.');
  return (await answer) as FindResult; // the entry's schema is the test
}
