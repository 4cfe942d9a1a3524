import { nativeSourcesContracts } from '../../../shared/platform-contracts/native-sources.ts';
import type { AccessService } from '../../access/index.ts';
import type { ModuleContext } from '../../context/index.ts';
import { memorySettings } from '../../db/index.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { NativeSource } from './native-source.ts';
import { NativeSources } from './native-sources.ts';
import { NativeSourceTestControl } from './test-control.ts';

const REFRESH_MS = 2_000;

export interface InstalledNativeSources {
  service: NativeSources;
  close(): void;
}

/** In test mode the operating system is left alone: the driver offers a source of its own. */
export function install(
  ctx: ModuleContext,
  access: AccessService,
  source: NativeSource | null,
): InstalledNativeSources {
  const { testMode } = ctx;
  const service = new NativeSources(testMode ? memorySettings() : ctx.db.settings, access);
  const control = testMode && new NativeSourceTestControl(service, access, testMode);
  if (!testMode && source) service.register(source);
  ctx.entries.platform.register(nativeSourceEntries(service));
  const timer = setInterval(() => service.refresh(), REFRESH_MS).unref();
  testMode?.onReset(() => {
    service.reset();
    control?.reset();
  });
  return {
    service,
    close() {
      clearInterval(timer);
      service.close();
      control?.reset();
    },
  };
}

const entry = entryFactory(nativeSourcesContracts, { owner: 'native-sources', admit: requireUserInterface });

/** For the user's own screen alone, so that no app can make the system ask for anything. */
function nativeSourceEntries(service: NativeSources): Entry[] {
  return [
    entry('nativeSources.state', {
      open(_args, _caller, emit) {
        service.refresh();
        return { initial: service.state(), close: service.onChange(() => emit(() => service.state())) };
      },
    }),
    entry('nativeSources.connect', {
      run({ id }) {
        service.connect(id);
        return {};
      },
    }),
    entry('nativeSources.disconnect', {
      run({ id }) {
        service.disconnect(id);
        return {};
      },
    }),
  ];
}
