import { useEffect } from 'react';
import type { PendingInteraction } from '../../../src/shared/sdk/index.ts';
import { useWatchedEntry } from '../../bridge/use-watched.ts';
import { forgetEndedAnswers } from './unsent-answers.ts';

const NONE: PendingInteraction[] = [];

/** The approvals and questions that wait for the user, in any app. */
export function usePendingInteractions(): PendingInteraction[] {
  const { value, hasEnded } = useWatchedEntry('interactions.pending');
  useEffect(() => {
    if (value) forgetEndedAnswers(value.interactions);
  }, [value]);
  return (!hasEnded && value?.interactions) || NONE;
}
