/*
 * Reads a page by its controls alone: scan fetches them, classifyPageControls gives them context
 * and questions, and toFormFields makes fields and targets of them.
 */
import { createLogger } from '../../../../../platform/logging/index.ts';
import type { FormAdapter } from '../form-adapter.ts';
import { GENERIC_ACTIONS, genericReadOptions } from '../generic-actions.ts';
import { probeHiddenFileInputs } from '../widgets/index.ts';
import { classifyPageControls } from './classify.ts';
import { toFormFields } from './form-fields.ts';

const log = createLogger('census-scan');

/** Reads any page from its controls. */
export const genericAdapter: FormAdapter = {
  id: 'generic',
  detect: async () => true,
  async scan(page) {
    const controls = await page.controls();
    const result = toFormFields(classifyPageControls(controls));
    // Whether there is HTML matters only to the log line and changes nothing in the result.
    const hasDom = (await page.domHtml()) !== undefined;
    // Counts only, so no label or answer reaches the log.
    log.debug(
      `generic scan: ${controls.length} controls, ${result.fields.length} fields, dom=${hasDom ? 'yes' : 'no'}`,
    );
    return result;
  },
  actions: GENERIC_ACTIONS,
  readOptions: genericReadOptions,
  uploadTargets: probeHiddenFileInputs,
};
