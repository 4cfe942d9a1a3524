import { resetSettings } from '../app/settings-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { forgetUnsentMessages } from '../chat/unsent-messages.ts';
import { forgetFileDrafts } from '../workspace/file-drafts.ts';

const log = UiLogger('reset');

/** After all data was deleted: what the page keeps of it. */
export function resetAllStores(): void {
  log.debug('resetting all stores');
  resetSettings();
  forgetUnsentMessages();
  forgetFileDrafts();
  log.info('all stores reset');
}
