import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build, normalizePath, type Rolldown } from 'vite';
import { CONTRACT_VERSION, capContracts, sdkPlatformContracts } from '../src/shared/sdk/table.ts';
import { root } from './set-up.mjs';

const FOLDER = join(root, 'ui/build');

/** Makes one text of the SDK for apps: their sandboxes load nothing but that text and files of the app. */
export async function buildAppSdk(): Promise<void> {
  const [{ output }] = (await build({
    configFile: false,
    logLevel: 'warn',
    plugins: [{ name: 'app-sdk', enforce: 'pre', resolveId: (id) => (id in replaced ? id : null), load }],
    build: {
      write: false,
      target: 'esnext',
      lib: { entry: join(root, 'src/shared/sdk/client/guest.ts'), formats: ['iife'], name: 'appSdk' },
    },
  })) as [Rolldown.RolldownOutput];
  // At one stroke, since another program may be reading it.
  mkdirSync(FOLDER, { recursive: true });
  const draft = join(FOLDER, `app-sdk-${process.pid}.js`);
  writeFileSync(draft, output[0].code);
  renameSync(draft, join(FOLDER, 'app-sdk.js'));
}

const replaced: Record<string, () => string> = {
  // A sandbox's policy forbids compiled code, and to try would show as a fault of the app.
  'typebox/system': () => 'export const Environment = { CanEvaluate: () => false };',
  // Putting the contracts together takes longer than all else that a sandbox does before its app starts.
  [normalizePath(join(root, 'src/shared/sdk/table.ts'))]: () => {
    const tables = JSON.stringify({ cap: capContracts, platform: sdkPlatformContracts });
    return `const tables = JSON.parse(${JSON.stringify(tables)});
      export const CONTRACT_VERSION = ${CONTRACT_VERSION};
      export const lookupContract = (bridge, name) =>
        Object.hasOwn(tables, bridge) && Object.hasOwn(tables[bridge], name) ? tables[bridge][name] : undefined;`;
  },
};

function load(id: string): string | null {
  return replaced[id]?.() ?? null;
}
