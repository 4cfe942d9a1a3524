/*
 * Gathers the desktop services from which the phone's handlers are built. It is passed whole to
 * most groups of handlers, which take from it what they need. Access and schedules are narrowed to
 * the few methods a phone may use, each with a way to hear of changes.
 */
import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { ChatFileTransfers, ChatService } from '../../platform/chat/index.ts';
import type { ClockPort, RemoteApps } from '../../platform/ingress/remote/index.ts';
import type { SchedulerService } from '../../platform/scheduler/index.ts';
import type { ScriptService } from '../../platform/scripts/index.ts';
import type { ChatUploads } from './chat-uploads.ts';
import type { LiveViewSources } from './live-view-handlers.ts';

export type RunKind = 'script' | 'harness';

/**
 * Gives back the function that stops the listening, which `snapshots` uses to close a stream.
 */
type OnChange = (listener: () => void) => () => void;

/** What a phone is served from. */
export interface RemoteHandlerSources {
  appVersion: string;
  /**
   * A function, unlike `appVersion`, because the answer can change while a phone watches the
   * status.
   */
  remoteReady(): boolean;
  clock: ClockPort;
  apps: RemoteApps;
  scripts: ScriptService;
  harness: AppExecutionService;
  appName(appId: string): string;
  access: Pick<AccessService, 'state' | 'edit'> & {
    /** By connection. */
    problems(): ReadonlyMap<string, 'reconnect' | 'unavailable'>;
    onChange: OnChange;
  };
  chat: ChatService;
  live: LiveViewSources;
  files: ChatFileTransfers;
  uploads: ChatUploads;
  schedules: Pick<SchedulerService, 'shellList' | 'shellSetEnabled'> & { onChange: OnChange };
}
