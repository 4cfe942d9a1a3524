import { createStore } from 'zustand/vanilla';
import { errorMessage } from '../../src/shared/error-message.ts';
import { loadProvidersQuietly } from '../access/provider-store.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { resetAllStores } from './reset-all-stores.ts';

const log = UiLogger('settings');

interface Deletion {
  /** Null once the user has read it. */
  outcome: { type: 'success' | 'error'; text: string } | null;
}

/** Outlives the settings page: with the account gone, the first run takes its place before all is deleted. */
export const DeletionStore = createStore<Deletion>(() => ({ outcome: null }));

/** Tells whether all is gone. */
export async function deleteEverything(): Promise<boolean> {
  log.info('deleting all data');
  DeletionStore.setState({ outcome: null });
  try {
    await callPlatform('data.deleteAll', {});
  } catch (error) {
    log.error('delete failed:', errorMessage(error));
    // Main has a text of its own for a failure that came too late to keep everything.
    const text = failureText(error, 'Delete failed — no data was removed');
    DeletionStore.setState({ outcome: { type: 'error', text } });
    return false;
  }
  resetAllStores();
  loadProvidersQuietly();
  DeletionStore.setState({ outcome: { type: 'success', text: 'All data has been deleted' } });
  log.info('all data deleted; opening Home');
  return true;
}
