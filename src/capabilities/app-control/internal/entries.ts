import { type Entry, entryFactory } from '../../../platform/registry/index.ts';
import { uiContracts } from '../../../shared/platform-contracts/app-control.ts';
import type { UiCommandBridge } from './ui-command-bridge.ts';
import type { UiCommandHub } from './ui-command-hub.ts';

const entry = entryFactory(uiContracts, { owner: 'app-control' });

export function appControlPlatformEntries(hub: UiCommandHub, bridge: UiCommandBridge): Entry[] {
  return [
    entry('ui.commands', {
      open: (_args, _caller, emit) => ({
        initial: { kind: 'none' },
        close: hub.open(emit, (stream) => bridge.targetGone(stream)),
      }),
    }),
    entry('ui.answer', {
      run(answer) {
        bridge.answer(answer);
        return {};
      },
    }),
  ];
}
