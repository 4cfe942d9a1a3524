import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { createServer, preview } from 'vite';
import { buildAppSdk } from './app-sdk.ts';
import { program, root } from './set-up.mjs';

export interface UnpackagedRun {
  args: string[];
  env: Record<string, string>;
  close(): Promise<void>;
}

/**
 * What turns a start of `src/main.ts` into an unpackaged one. Only the argument does, so neither the environment nor
 * a forgotten setting can make a plain start unpackaged. Such a program loads its pages from a server: from source
 * with hot reload in `dev`, as they are built in `demo`, which is test mode. Port 0 is any free one.
 */
export async function prepareUnpackaged(mode: 'dev' | 'demo', port: number): Promise<UnpackagedRun> {
  const place = { host: 'localhost', port, strictPort: true };
  const logLevel = 'warn';
  const server =
    mode === 'dev'
      ? await (await createServer({ configFile: join(root, 'vite.config.ts'), server: place, logLevel })).listen()
      : await preview({
          configFile: false,
          root: join(root, 'ui'),
          build: { outDir: 'build' },
          preview: place,
          logLevel,
        });
  // Comes with the built pages. After the server, since a build would make Vite think that the server is for users.
  if (mode === 'dev') await buildAppSdk();
  const address = server.httpServer?.address() as AddressInfo;
  // In test mode the assistant reads and searches the pages of `ui/public/fixtures` instead of the web.
  const {
    ZIVRA_UI_URL = `http://localhost:${address.port}`,
    ZIVRA_TEST_WEB_SEARCH_URL = `${ZIVRA_UI_URL}/fixtures/web-search.html?q={query}`,
  } = process.env;
  const testMode = { ZIVRA_TEST_MODE: '1', ZIVRA_UI_URL, ZIVRA_TEST_WEB_SEARCH_URL };
  return {
    args: [...program, '--unpackaged'],
    env: { ZIVRA_DEV_PORT: String(address.port), ...(mode === 'demo' && testMode) },
    close: () => server.close(),
  };
}
