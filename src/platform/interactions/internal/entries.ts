import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { interactionsContracts } from '../../../shared/sdk/index.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { InteractionService } from './interaction-service.ts';

const entry = entryFactory<PlatformEntries>();

/** Through these the owner's desktop interface sees and answers what waits. */
export function interactionEntries(service: InteractionService): Entry[] {
  return [
    entry('interactions.pending', {
      ...interactionsContracts['interactions.pending'],
      kind: 'subscribe',
      owner: 'interactions',
      delivery: 'latest',
      open(_args, caller, emit) {
        requireUserInterface(caller);
        const list = () => ({ interactions: service.pendingForOwner() });
        return { initial: list(), close: service.onChange(() => emit(list)) };
      },
    }),
    entry('interactions.resolve', {
      ...interactionsContracts['interactions.resolve'],
      kind: 'mutate',
      owner: 'interactions',
      run(reply, caller) {
        requireUserInterface(caller);
        return service.resolve(reply);
      },
    }),
  ];
}
