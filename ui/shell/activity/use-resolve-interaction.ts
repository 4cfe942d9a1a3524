import { useState } from 'react';
import type { InteractionReply } from '../../../src/shared/sdk/index.ts';
import { callPlatform } from '../../bridge/calls.ts';

/** The user's word on a request that waits for it. Each attempt is a new one for main. */
export function useResolveInteraction(interactionId: string) {
  const [isBusy, setIsBusy] = useState(false);
  const [hasFailed, setHasFailed] = useState(false);

  /** Whether the word was taken. */
  async function resolve(reply: Pick<InteractionReply, 'answer' | 'decision'>): Promise<boolean> {
    setIsBusy(true);
    setHasFailed(false);
    const call = callPlatform('interactions.resolve', { interactionId, requestKey: crypto.randomUUID(), ...reply });
    const isTaken = await call.then(
      () => true,
      () => false,
    );
    setHasFailed(!isTaken);
    setIsBusy(false);
    return isTaken;
  }

  return { resolve, isBusy, hasFailed };
}
