import { resetSettings } from '../app/settings-store.ts';
import { UiLogger } from '../app/ui-logger.ts';

const log = UiLogger('reset');

/** After all data was deleted: what the page keeps of it. */
export function resetAllStores(): void {
  log.debug('resetting all stores');
  resetSettings();
  log.info('all stores reset');
}
