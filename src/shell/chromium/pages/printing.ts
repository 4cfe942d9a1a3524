import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';

/** What the layer's own script asks before a page prints. No page knows it. */
export const PRINT_QUESTION = `print ${randomUUID()}`;

export const PRINT_SCRIPT = `{
  const QUESTION = ${JSON.stringify(PRINT_QUESTION)};
  ${readFileSync(new URL('./printing.page.js', import.meta.url), 'utf8')}
}`;
