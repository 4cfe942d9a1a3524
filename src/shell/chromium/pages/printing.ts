import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';

/** What the layer's own script asks before a page prints. No page knows it. */
export const PRINT_QUESTION = `print ${randomUUID()}`;
/** The same for the user, who has pressed the key for it. */
export const PRINT_QUESTION_BY_KEY = `${PRINT_QUESTION} by key`;

export const PRINT_SCRIPT = `{
  const QUESTION = ${JSON.stringify(PRINT_QUESTION)};
  const QUESTION_BY_KEY = ${JSON.stringify(PRINT_QUESTION_BY_KEY)};
  ${readFileSync(new URL('./printing.page.js', import.meta.url), 'utf8')}
}`;
