import { readFileSync } from 'node:fs';
import type { CapEntries, ExtractionResult, WebsiteRecipe } from '../../../../shared/sdk/index.ts';
import type { Page } from '../../../../shell/types.ts';
import { drawWhole } from '../draw-whole.page.js';

interface StepAnswer {
  /** `pending`: the element is not there yet. */
  state: 'ok' | 'pending' | 'source_changed';
  issue?: string;
}

export interface WebsiteReads {
  /** Clicks the one visible element that matches. */
  click: { request: { selector: string }; answer: StepAnswer };
  wait: { request: { selector: string }; answer: StepAnswer };
  inspect: {
    request: { scope: string; limit: number };
    answer: Omit<CapEntries['browser.inspect']['result'], 'sourceUrl'>;
  };
  extract: {
    /** `limit`: how many rows are still wanted. */
    request: { recipe: WebsiteRecipe; limit: number };
    answer: {
      state: Exclude<ExtractionResult['state'], 'incomplete'>;
      ready: boolean;
      rows: ExtractionResult['rows'];
      /** There were more rows than wanted. */
      truncated: boolean;
      next: string | null;
      issues: string[];
    };
  };
}

const SCRIPT = readFileSync(new URL('./website-dom.page.js', import.meta.url), 'utf8');

/** One look at the page as it is now. */
export async function readWebsiteDom<Mode extends keyof WebsiteReads>(
  page: Page,
  mode: Mode,
  request: WebsiteReads[Mode]['request'],
): Promise<WebsiteReads[Mode]['answer']> {
  const answer = await page.runScript(
    `(() => { (${drawWhole})(); ${SCRIPT}\nreturn ${mode}(${JSON.stringify(request)}); })()`,
  );
  return answer as WebsiteReads[Mode]['answer'];
}
