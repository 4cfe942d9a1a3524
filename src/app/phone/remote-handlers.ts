import type { RemoteHandlers } from '../../platform/ingress/remote/index.ts';
import { activityHandlers } from './activity-handlers.ts';
import { appHandlers } from './app-handlers.ts';
import { chatHandlers } from './chat-handlers.ts';
import { fileHandlers } from './file-handlers.ts';
import { liveViewHandlers } from './live-view-handlers.ts';
import { ownerHandlers } from './owner-handlers.ts';
import type { RemoteHandlerSources } from './sources.ts';

/** Everything that a paired phone can do. It acts for the owner, and never as the desktop's own interface. */
export function remoteHandlers(sources: RemoteHandlerSources): RemoteHandlers {
  return {
    ...ownerHandlers(sources),
    ...appHandlers(sources.apps),
    ...activityHandlers(sources),
    ...chatHandlers(sources),
    ...fileHandlers(sources),
    ...liveViewHandlers(sources),
  };
}
