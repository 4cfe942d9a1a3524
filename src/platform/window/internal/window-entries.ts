import { windowContracts } from '../../../shared/platform-contracts/window.ts';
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

const entry = entryFactory(windowContracts, { owner: 'window' });

export function windowPlatformEntries(deps: WindowEntriesDeps): Entry[] {
  const { app, window, fileSink, railOverlay, shortcuts } = deps;
  return [
    entry('window.railOverlay.show', {
      run(label) {
        railOverlay.show(label);
        return {};
      },
    }),
    entry('window.railOverlay.hide', {
      run({ id, delay }) {
        railOverlay.hide(id, delay);
        return {};
      },
    }),
    entry('window.railOverlay.events', {
      open: (_args, _caller, emit) => ({ initial: { id: '', action: 'none' }, close: railOverlay.listen(emit) }),
    }),
    entry('window.fullscreen', {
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
      open: (_args, _caller, emit) => ({ initial: { name: 'none' }, close: shortcuts.listen(emit) }),
    }),
    entry('window.openExternal', {
      async run({ url }) {
        if (!/^https?:\/\//.test(url)) return {};
        if (deps.testMode) deps.nativeUi.recordExternalOpen(url);
        else await app.openExternal(url);
        return {};
      },
    }),
    entry('diagnostics.revealLogs', {
      run() {
        if (fileSink) app.showInFolder(fileSink.filePath);
        return {};
      },
    }),
    entry('diagnostics.export', { run: async () => ({ text: await readLogs(fileSink) }) }),
  ];
}
