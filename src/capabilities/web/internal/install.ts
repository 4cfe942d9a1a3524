import { join } from 'node:path';
import type { ModuleContext } from '../../../platform/context/index.ts';
import { internet } from '../../../platform/network/index.ts';
import { type Entry, EntryError, entryFactory, isLiveCaller } from '../../../platform/registry/index.ts';
import { WorkThread } from '../../../platform/thread/index.ts';
import { webContracts } from '../../../shared/sdk/index.ts';
import { WEB_CONNECTION } from '../connector.ts';
import { PublicWeb } from './public-web.ts';
import type { webJobs } from './web-thread.ts';

type WebThread = WorkThread<typeof webJobs>;

export function install(ctx: ModuleContext): { close(): void } {
  const thread: WebThread = new WorkThread('public web', join(import.meta.dirname, 'web-thread.ts'));
  const web = new PublicWeb({
    resolve: internet.resolve,
    readHop: (hop, signal) => thread.run('readHop', hop, signal),
  });
  const registered = ctx.entries.cap.register(webEntries(web, thread));
  ctx.testMode?.onReset(() => web.cancel());
  return {
    close() {
      registered.unregister();
      web.close();
    },
  };
}

const entry = entryFactory(webContracts, {
  owner: 'web',
  sandbox: ['app-view', 'app-script'],
  access: { action: 'web.read', connection: () => WEB_CONNECTION.id },
});

export function webEntries(web: Pick<PublicWeb, 'fetch'>, thread: Pick<WebThread, 'run'>): Entry[] {
  return [
    entry('web.fetch', { read: ({ url }, caller) => web.fetch(url, () => isLiveCaller(caller)) }),
    entry('web.feed', {
      async read({ url, limit }, caller, invocation) {
        const page = await web.fetch(url, () => isLiveCaller(caller));
        if (page.status < 200 || page.status > 299) {
          throw new EntryError('unavailable', `The feed source returned HTTP ${page.status}.`);
        }
        return thread.run('parseFeed', { body: page.body, url: page.url, limit }, invocation?.signal);
      },
    }),
  ];
}
