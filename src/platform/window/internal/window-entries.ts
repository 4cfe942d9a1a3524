import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { windowContracts as contracts } from '../../../shared/platform-contracts/window.ts';
import type { AppWindow, ShellApp } from '../../../shell/types.ts';
import type { FileSink } from '../../logging/index.ts';
import { type Entry, entryFactory } from '../../registry/index.ts';
import type { NativeUi } from './native-ui.ts';
import type { RailOverlayHost } from './rail-overlay-host.ts';
import { readLogs } from './read-logs.ts';
import type { ShortcutHub } from './shortcut-hub.ts';

export interface WindowEntriesDeps {
  app: Pick<ShellApp, 'openExternal' | 'showInFolder'>;
  nativeUi: Pick<NativeUi, 'recordExternalOpen'>;
  window: AppWindow;
  fileSink: FileSink | null;
  testMode: boolean;
  shortcuts: ShortcutHub;
  railOverlay: RailOverlayHost;
}

const entry = entryFactory<PlatformEntries>();

export function windowPlatformEntries(deps: WindowEntriesDeps): Entry[] {
  const { app, window, fileSink, railOverlay, shortcuts } = deps;
  return [
    entry('window.railOverlay.show', {
      ...contracts['window.railOverlay.show'],
      kind: 'mutate',
      owner: 'window',
      run(label) {
        railOverlay.show(label);
        return {};
      },
    }),
    entry('window.railOverlay.hide', {
      ...contracts['window.railOverlay.hide'],
      kind: 'mutate',
      owner: 'window',
      run({ id, delay }) {
        railOverlay.hide(id, delay);
        return {};
      },
    }),
    entry('window.railOverlay.events', {
      ...contracts['window.railOverlay.events'],
      kind: 'subscribe',
      owner: 'window',
      open: (_args, _caller, emit) => ({ initial: { id: '', action: 'none' }, close: railOverlay.listen(emit) }),
    }),
    entry('window.fullscreen', {
      ...contracts['window.fullscreen'],
      kind: 'subscribe',
      owner: 'window',
      open(_args, _caller, emit) {
        const undos = [
          window.on('enterFullScreen', () => emit({ fullscreen: true })),
          window.on('leaveFullScreen', () => emit({ fullscreen: false })),
        ];
        return {
          initial: { fullscreen: window.isFullScreen },
          close: () => {
            for (const undo of undos) undo();
          },
        };
      },
    }),
    entry('window.shortcuts', {
      ...contracts['window.shortcuts'],
      kind: 'subscribe',
      owner: 'window',
      open: (_args, _caller, emit) => ({ initial: { name: 'none' }, close: shortcuts.listen(emit) }),
    }),
    entry('window.openExternal', {
      ...contracts['window.openExternal'],
      kind: 'mutate',
      owner: 'window',
      async run({ url }) {
        if (!/^https?:\/\//.test(url)) return {};
        if (deps.testMode) deps.nativeUi.recordExternalOpen(url);
        else await app.openExternal(url);
        return {};
      },
    }),
    entry('diagnostics.revealLogs', {
      ...contracts['diagnostics.revealLogs'],
      kind: 'mutate',
      owner: 'window',
      run() {
        if (fileSink) app.showInFolder(fileSink.filePath);
        return {};
      },
    }),
    entry('diagnostics.export', {
      ...contracts['diagnostics.export'],
      kind: 'mutate',
      owner: 'window',
      run: async () => ({ text: await readLogs(fileSink) }),
    }),
  ];
}
