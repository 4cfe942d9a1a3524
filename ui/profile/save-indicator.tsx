/*
 * Shows how the saving of the profile goes, with a button to try again after an error. The state
 * of the store is not drawn directly: an effect copies it to `shown` through timers, so a message
 * can start late or end by itself while the store keeps its state.
 */
import { Check } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { Button, classNames, Spinner } from '../kit/index.ts';
import { ProfileSaveState } from './profile-stores.ts';

/** Most saves take less, and "Saved" would flicker at every key. */
const SAVING_DELAY_MS = 200;
const SAVED_SHOWN_MS = 2000;

export function SaveIndicator({ onRetry }: { onRetry(): void }) {
  const state = useStore(ProfileSaveState);
  const [shown, setShown] = useState(state);

  useEffect(() => {
    const delay = state === 'saving' ? SAVING_DELAY_MS : 0;
    // The cleanup clears pending timers at each change of state. If a save goes from `saving` to
    // `saved` after 150 ms, the 200 ms timer is dropped and only "Saved" appears.
    const timers = [setTimeout(() => setShown(state), delay)];
    if (state === 'saved') timers.push(setTimeout(() => setShown('idle'), SAVED_SHOWN_MS));
    return () => timers.forEach(clearTimeout);
  }, [state]);

  return (
    <span className="save-place">
      <span className={classNames('save-state', shown === 'error' && 'row-problem')} role="status">
        {shown === 'saving' && (
          <>
            <Spinner aria-hidden /> Saving…
          </>
        )}
        {shown === 'saved' && (
          <>
            <Check aria-hidden /> Saved
          </>
        )}
        {shown === 'error' && "Couldn't save"}
      </span>
      {shown === 'error' && (
        <Button size="sm" onClick={onRetry}>
          Try again
        </Button>
      )}
    </span>
  );
}
