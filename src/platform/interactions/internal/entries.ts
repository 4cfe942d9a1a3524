/*
 * Connects the interaction contracts to the service, with requireUserInterface as the admission
 * for both entries.
 */
import { interactionsContracts } from '../../../shared/sdk/index.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { InteractionService } from './interaction-service.ts';

const entry = entryFactory(interactionsContracts, { owner: 'interactions', admit: requireUserInterface });

/** Through these the owner's desktop interface sees and answers what waits. */
export function interactionEntries(service: InteractionService): Entry[] {
  return [
    entry('interactions.pending', {
      open(_args, _caller, emit) {
        const list = () => ({ interactions: service.pendingForOwner() });
        // The initial list is read before the listener is added, so interactions that expire
        // during that read do not emit to this subscriber. Closing removes the listener.
        return { initial: list(), close: service.onChange(() => emit(list)) };
      },
    }),
    entry('interactions.resolve', { run: (reply) => service.resolve(reply) }),
  ];
}
