/*
 * Joins Lever's detection, scan and value readers into one adapter, with its own `select` laid
 * over the generic actions. The spread has to come first, or the generic one would win.
 */
import type { FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS } from '../generic-actions.ts';
import { leverReadOptions, leverReadValue, leverSelect, leverUploadTargets } from './actions.ts';
import { detectLever } from './apply-page.ts';
import { scanLever } from './scan.ts';

export const leverAdapter: FormAdapter = {
  id: 'lever',
  detect: detectLever,
  async scan(page) {
    const controls = await page.controls();
    const dom = await page.dom();
    // Without a document the scan is empty, but does not fail.
    return dom ? scanLever({ controls, dom }) : { fields: [], targets: new Map() };
  },
  actions: { ...GENERIC_ACTIONS, select: leverSelect },
  readOptions: leverReadOptions,
  uploadTargets: leverUploadTargets,
  readValue: leverReadValue,
};
