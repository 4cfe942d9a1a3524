import { type Entry, entryFactory } from '../../../platform/registry/index.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { uiContracts } from '../../../shared/platform-contracts/app-control.ts';
import type { UiCommandBridge } from './ui-command-bridge.ts';
import type { UiCommandHub } from './ui-command-hub.ts';

const entry = entryFactory<PlatformEntries>();

export function appControlPlatformEntries(hub: UiCommandHub, bridge: UiCommandBridge): Entry[] {
  const owner = 'app-control';
  return [
    entry('ui.commands', {
      ...uiContracts['ui.commands'],
      kind: 'subscribe',
      owner,
      open: (_args, _caller, emit) => ({
        initial: { kind: 'none' },
        close: hub.open(emit, (stream) => bridge.targetGone(stream)),
      }),
    }),
    entry('ui.answer', {
      ...uiContracts['ui.answer'],
      kind: 'mutate',
      owner,
      run(answer) {
        bridge.answer(answer);
        return {};
      },
    }),
  ];
}
