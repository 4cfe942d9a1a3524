import Type from 'typebox';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { RAIL_OVERLAY_ICONS } from '../../../shared/interface/rail-overlay.ts';
import { closed } from '../../../shared/sdk/schemas.ts';
import type { AppWindow, ShellApp } from '../../../shell/types.ts';
import type { FileSink } from '../../logging/index.ts';
import { AnyObject, EmptyArgs, type Entry, entryFactory } from '../../registry/index.ts';
import type { NativeUi } from './native-ui.ts';
import type { RailOverlayHost } from './rail-overlay-host.ts';
import { readLogs } from './read-logs.ts';
import type { ShortcutHub } from './shortcut-hub.ts';

const LabelId = Type.String({ minLength: 1, maxLength: 128 });
const Label = closed({
  id: LabelId,
  label: Type.String({ minLength: 1, maxLength: 256 }),
  icon: Type.Union(RAIL_OVERLAY_ICONS.map((icon) => Type.Literal(icon))),
  iconInset: Type.Number({ minimum: 1, maximum: 100 }),
  bounds: closed({
    x: Type.Number({ minimum: 0, maximum: 100_000 }),
    y: Type.Number({ minimum: 0, maximum: 100_000 }),
    width: Type.Number({ minimum: 1, maximum: 2_000 }),
    height: Type.Number({ minimum: 1, maximum: 200 }),
  }),
  dark: Type.Boolean(),
  active: Type.Boolean(),
});

export interface WindowEntriesDeps {
  app: Pick<ShellApp, 'openExternal' | 'showInFolder'>;
  nativeUi: Pick<NativeUi, 'recordExternalOpen'>;
  getWindow(): AppWindow;
  getFileSink(): FileSink | null;
  testMode: boolean;
  shortcuts: ShortcutHub;
  railOverlay: RailOverlayHost;
}

const entry = entryFactory<PlatformEntries>();

export function windowPlatformEntries(deps: WindowEntriesDeps): Entry[] {
  const { app, railOverlay, shortcuts } = deps;
  return [
    entry('window.railOverlay.show', {
      kind: 'mutate',
      owner: 'window',
      args: Label,
      result: EmptyArgs,
      run(label) {
        railOverlay.show(label);
        return {};
      },
    }),
    entry('window.railOverlay.hide', {
      kind: 'mutate',
      owner: 'window',
      args: closed({ id: LabelId, delay: Type.Boolean() }),
      result: EmptyArgs,
      run({ id, delay }) {
        railOverlay.hide(id, delay);
        return {};
      },
    }),
    entry('window.railOverlay.events', {
      kind: 'subscribe',
      owner: 'window',
      args: EmptyArgs,
      result: closed({
        id: Type.String(),
        action: Type.Union([Type.Literal('none'), Type.Literal('closed'), Type.Literal('activate')]),
      }),
      open: (_args, _caller, emit) => ({ initial: { id: '', action: 'none' }, close: railOverlay.listen(emit) }),
    }),
    entry('window.fullscreen', {
      kind: 'subscribe',
      owner: 'window',
      args: EmptyArgs,
      result: AnyObject,
      open(_args, _caller, emit) {
        const window = deps.getWindow();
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
      kind: 'subscribe',
      owner: 'window',
      args: EmptyArgs,
      result: AnyObject,
      open: (_args, _caller, emit) => ({ initial: { name: 'none' }, close: shortcuts.listen(emit) }),
    }),
    entry('window.openExternal', {
      kind: 'mutate',
      owner: 'window',
      args: closed({ url: Type.String({ maxLength: 2_048 }) }),
      result: EmptyArgs,
      async run({ url }) {
        if (!/^https?:\/\//.test(url)) return {};
        if (deps.testMode) deps.nativeUi.recordExternalOpen(url);
        else await app.openExternal(url);
        return {};
      },
    }),
    entry('diagnostics.revealLogs', {
      kind: 'mutate',
      owner: 'window',
      args: EmptyArgs,
      result: EmptyArgs,
      run() {
        const sink = deps.getFileSink();
        if (sink) app.showInFolder(sink.filePath);
        return {};
      },
    }),
    entry('diagnostics.export', {
      kind: 'mutate',
      owner: 'window',
      args: EmptyArgs,
      result: closed({ text: Type.String() }),
      run: async () => ({ text: await readLogs(deps.getFileSink()) }),
    }),
  ];
}
