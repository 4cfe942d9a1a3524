/*
 * Ties the Greenhouse steps into one form adapter. The questions that prepare fetches reach scan,
 * which merges them with the controls and DOM of the page into fields and their targets.
 */
import type { FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS, genericReadOptions } from '../generic-actions.ts';
import { readTarget } from '../read-target.ts';
import { greenhouseType, greenhouseUploadTargets } from './actions.ts';
import { detectGreenhouse, fetchQuestions, type GreenhouseQuestion } from './embed-schema.ts';
import { scanGreenhouse } from './scan.ts';

export const greenhouseAdapter: FormAdapter<GreenhouseQuestion[]> = {
  id: 'greenhouse',
  detect: detectGreenhouse,
  prepare: fetchQuestions,
  async scan(page, questions) {
    const controls = await page.controls();
    const dom = await page.dom();
    // Without a DOM the scan gives an empty result instead of an error.
    return dom ? scanGreenhouse({ controls, dom, questions }) : { fields: [], targets: new Map() };
  },
  actions: { ...GENERIC_ACTIONS, type: greenhouseType },
  readOptions: genericReadOptions,
  uploadTargets: greenhouseUploadTargets,
  readValue: readTarget,
};
