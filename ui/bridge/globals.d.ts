import type { ResultEnvelope } from '../../src/shared/bridge/messages.ts';

/** What the bridge script gives the page: the only road to the main process. */
declare global {
  interface EntryClient {
    call(name: string, args: object): Promise<ResultEnvelope>;
    /** The first event is the entry's value now. `onEnd` comes at most once, and never after the returned call. */
    watch(name: string, args: object, onEvent: (data: unknown) => void, onEnd: (reason: string) => void): () => void;
  }

  /** The product's web site, a build setting. */
  const HOMEPAGE_URL: string;

  const platform: EntryClient;
  const cap: { app(appId: string): EntryClient };
  const appClient: { view(viewId: string): { cap: EntryClient; platform: EntryClient } };
}
