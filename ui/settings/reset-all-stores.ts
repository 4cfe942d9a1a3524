/*
 * Puts the page's stores back to their beginnings, one after another and without waiting.
 */
import { resetSettings } from '../app/settings-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { forgetUnsentMessages } from '../chat/unsent-messages.ts';
import { FindStore } from '../workspace/find-store.ts';
import { WorkspaceFileSelection } from '../workspace/pane-stores.ts';
import { forgetUnsavedEdits } from '../workspace/unsaved-edits.ts';

const log = UiLogger('reset');

/** After all data was deleted: what the page keeps of it. */
export function resetAllStores(): void {
  log.debug('resetting all stores');
  resetSettings();
  forgetUnsentMessages();
  forgetUnsavedEdits();
  // The second argument replaces the state instead of merging into it, so a key that the initial
  // state lacks does not survive. The next store needs the same.
  FindStore.setState(FindStore.getInitialState(), true);
  WorkspaceFileSelection.setState(WorkspaceFileSelection.getInitialState(), true);
  log.info('all stores reset');
}
