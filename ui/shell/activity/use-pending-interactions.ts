import type { InteractionView } from '../../../src/shared/sdk/index.ts';
import { watchPlatform } from '../../bridge/calls.ts';
import { useWatched } from '../../bridge/use-watched.ts';

const NONE: InteractionView[] = [];

/** The approvals and questions that wait for the user, in any app. */
export function usePendingInteractions(): InteractionView[] {
  const { value, hasEnded } = useWatched<{ interactions: InteractionView[] }>(
    'interactions.pending',
    (onValue, onEnd) => watchPlatform('interactions.pending', {}, onValue, onEnd),
  );
  return (!hasEnded && value?.interactions) || NONE;
}
