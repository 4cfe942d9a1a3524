/*
 * Reads a form from two text snapshots of the page, one of its interactive elements and one in
 * full, and turns what it finds into fields and targets.
 */
import type { FieldTarget, FormAdapter, FormField } from '../form-adapter.ts';
import { GENERIC_ACTIONS, genericReadOptions } from '../generic-actions.ts';
import { probeHiddenFileInputs } from '../widgets/index.ts';
import { readFormFromSnapshots } from './read-form.ts';

/** The last resort: it reads any page, and knows its fields by their labels alone. */
export const legacyAdapter: FormAdapter = {
  id: 'legacy',
  // Accepts every page, so it must be asked after the adapters that know a vendor.
  detect: async () => true,
  async scan(page) {
    const discovered = readFormFromSnapshots(await page.snapshot(true), await page.snapshot(false));
    // The label doubles as the id, which is also the key in the map of targets.
    const targets = discovered.map(({ label, role, action }): FieldTarget => ({ id: label, label, role, action }));
    return {
      fields: targets.map(({ id, label, role }): FormField => ({ id, label, role })),
      targets: new Map(targets.map((target) => [target.id, target])),
    };
  },
  actions: GENERIC_ACTIONS,
  readOptions: genericReadOptions,
  uploadTargets: probeHiddenFileInputs,
};
