import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';

/** What the layer's own script asks before a page prints. No page knows it. */
export const PRINT_QUESTION = `print ${randomUUID()}`;
/** The same for the user, who has pressed the key for it or something in the page, such as its own button. */
export const PRINT_QUESTION_OF_USER = `${PRINT_QUESTION} of the user`;

export const PRINT_SCRIPT = `'use strict'; // or a page that is called could reach its caller
{
  const QUESTION = ${JSON.stringify(PRINT_QUESTION)};
  const QUESTION_OF_USER = ${JSON.stringify(PRINT_QUESTION_OF_USER)};
  ${readFileSync(new URL('./printing.page.js', import.meta.url), 'utf8')}
}`;
