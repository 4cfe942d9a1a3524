import type { PendingInteraction } from '../../../src/shared/sdk/index.ts';
import { watchPlatform } from '../../bridge/calls.ts';
import { useWatched } from '../../bridge/use-watched.ts';

const NONE: PendingInteraction[] = [];

/** The approvals and questions that wait for the user, in any app. */
export function usePendingInteractions(): PendingInteraction[] {
  const { value, hasEnded } = useWatched<{ interactions: PendingInteraction[] }>(
    'interactions.pending',
    (onValue, onEnd) => watchPlatform('interactions.pending', {}, onValue, onEnd),
  );
  return (!hasEnded && value?.interactions) || NONE;
}
