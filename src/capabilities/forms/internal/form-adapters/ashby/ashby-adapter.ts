/*
 * Joins the Ashby parts into one form adapter: it detects the page, fetches the form's definition,
 * hands that to the scan, and replaces the generic select, upload, read and settle steps where the
 * vendor's page needs its own.
 */
import type { FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS, genericReadOptions } from '../generic-actions.ts';
import { ashbyReadValue, ashbySelect, ashbySettle, ashbyUploadTargets } from './actions.ts';
import { type AshbySchemaField, detectAshby, fetchSchema } from './posting-schema.ts';
import { scanAshby } from './scan.ts';

export const ashbyAdapter: FormAdapter<AshbySchemaField[]> = {
  id: 'ashby',
  detect: detectAshby,
  prepare: fetchSchema,
  async scan(page, schema) {
    const controls = await page.controls();
    const dom = await page.dom();
    // Without a document there is nothing to scan, so the result is empty and not an error.
    return dom ? scanAshby({ controls, dom, schema }) : { fields: [], targets: new Map() };
  },
  actions: { ...GENERIC_ACTIONS, select: ashbySelect },
  readOptions: genericReadOptions,
  uploadTargets: ashbyUploadTargets,
  readValue: ashbyReadValue,
  settle: ashbySettle,
};
