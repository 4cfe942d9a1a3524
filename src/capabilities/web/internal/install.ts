import type { ModuleContext } from '../../../platform/context/index.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, webContracts } from '../../../shared/sdk/index.ts';
import { WEB_CONNECTION } from '../connector.ts';
import { parseFeed } from './feeds.ts';
import { PublicWeb } from './public-web.ts';

export function install(ctx: ModuleContext, web = new PublicWeb()): { close(): void } {
  const registered = ctx.entries.cap.register(webEntries(web));
  ctx.testMode?.onReset(() => web.cancel());
  return {
    close() {
      registered.unregister();
      web.close();
    },
  };
}

const entry = entryFactory<CapEntries>();
const base = {
  owner: 'web',
  sandbox: ['app-view', 'app-script'],
  kind: 'read',
  access: { action: 'web.read', connection: () => WEB_CONNECTION.id },
} as const;

export function webEntries(web: PublicWeb): Entry[] {
  return [
    entry('web.fetch', {
      ...base,
      ...webContracts['web.fetch'],
      read: ({ url }, caller) => web.fetch(url, livenessOf(caller)),
    }),
    entry('web.feed', {
      ...base,
      ...webContracts['web.feed'],
      async read({ url, limit }, caller) {
        const page = await web.fetch(url, livenessOf(caller));
        if (page.status < 200 || page.status > 299) {
          throw new EntryError('unavailable', `The feed source returned HTTP ${page.status}.`);
        }
        return parseFeed(page.body, page.url, limit);
      },
    }),
  ];
}

function livenessOf(caller: EntryCaller): () => boolean {
  return 'isLive' in caller ? () => caller.isLive() : () => true;
}
