/*
 * Builds what a paired phone can reach and hands it to the remote ingress. It gathers services
 * from the agents, the app catalog, access control and the live view, wraps them as handlers, and
 * installs the ingress as one part of the program's composition. The apps and the live view's
 * credentials come first because the handlers take both. Many values are passed as functions, so
 * that they are read at the moment of a request and not at the start.
 */
import type { LiveView } from '../../capabilities/browser/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { Accounts } from '../../platform/accounts/index.ts';
import type { RemoteAccessConfig } from '../../platform/config/index.ts';
import type { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { install, RemoteApps, systemClock } from '../../platform/ingress/remote/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { ChromeViewHost } from '../../platform/window/index.ts';
import type { IssuerConfig } from '../../platform/zivra-account/index.ts';
import { anyChange } from '../../shared/listeners.ts';
import { runAll } from '../../shared/run-all.ts';
import type { installAgents } from '../agents/install-agents.ts';
import type { installModels } from '../agents/install-models.ts';
import { BUNDLED_APPS } from '../apps/bundled-apps.ts';
import type { InstalledApps } from '../apps/install-app-catalog.ts';
import type { Program } from '../start/program.ts';
import { ChatUploads } from './chat-uploads.ts';
import { connectionProblems } from './connection-problems.ts';
import { fitCards } from './fit-cards.ts';
import { remoteHandlers } from './remote-handlers.ts';
import { wireLiveView } from './wire-live-view.ts';

/**
 * One minute, added to the current time when an approval is asked for.
 */
const CALL_APPROVAL_MS = 60_000;
/** The profile is the desktop's alone. */
const HIDDEN_APP = 'profile';
/** The views that the phone app has screens of its own for. */
const MOBILE_NATIVE_VIEWS = { profile: ['main'], schedules: ['main'] };

interface PhoneDeps {
  host: ChromeViewHost;
  access: AccessService;
  accounts: Accounts;
  models: Awaited<ReturnType<typeof installModels>>['access'];
  dispatcher: DesktopDispatcher;
  agents: ReturnType<typeof installAgents>;
  apps: InstalledApps;
  files: VirtualFileSystem;
  liveView: LiveView;
  listenToWorkspaces: Parameters<typeof wireLiveView>[0]['listenToWorkspaces'];
  hasLiveView: boolean;
  issuer(): Promise<IssuerConfig>;
  config: RemoteAccessConfig;
}

/** Joins paired phones to the services of the desktop. */
export async function installPhone(program: Program, deps: PhoneDeps): Promise<void> {
  const { composition, shell, nativeUi, remoteAccess: slot } = program;
  const { host, access, agents, apps: installed, files, issuer, config } = deps;
  const { chat, scripts, execution: harness, fileTransfers, imageCheck } = agents;
  const apps = remoteApps(deps);
  const { liveView, listenToWorkspaces, hasLiveView } = deps;
  // A STUN host h gives stun:h:3478. Without configured ICE hosts the empty value itself is passed
  // on, so no address is made up.
  const stunUrl = config.iceHosts && `stun:${config.iceHosts.stun}:3478`;
  const turn = wireLiveView({ liveView, listenToWorkspaces, chat, remoteAccess: slot, stunUrl });
  const handlers = remoteHandlers({
    live: { liveView, turn, enabled: () => hasLiveView },
    ...{ apps, scripts, harness, chat, files: fileTransfers, clock: systemClock },
    appVersion: shell.app.version,
    // Asked anew at each call, because the slot can become ready after the handlers are built.
    remoteReady: () => slot.ready(),
    // The catalog is asked for a name only when it has an installed revision of the app; for other
    // ids the name comes from access control.
    appName: (appId) =>
      installed.catalog.installedRevision(appId) === null ? access.appName(appId) : installed.catalog.get(appId).name,
    access: {
      state: () => access.state(),
      edit: (...edit) => access.edit(...edit),
      // Problems are worked out from several services, which is why the change signal below joins
      // access, accounts and models: a change in one of them can change the answer.
      problems: () => connectionProblems(deps),
      onChange: anyChange(access, deps.accounts, deps.models),
    },
    uploads: new ChatUploads({ files, images: imageCheck }),
    schedules: {
      shellList: () => installed.scheduler.shellList(),
      shellSetEnabled: (...change) => installed.scheduler.shellSetEnabled(...change),
      onChange: anyChange(installed.scheduler, harness, scripts), // the end of a run is no change of its schedule
    },
  });
  // The config and the closing step go in beside the factory. Closing disposes of the apps and
  // closes the remote ingress, both through runAll.
  await composition.install(
    'ingress-remote',
    (ctx) =>
      install(ctx, {
        ...{ slot, shell, handlers, issuer, nativeUi },
        dbEncrypted: () => program.isEncrypted(),
        // A getter, so that the ingress sees the host's window as it is when needed and not as it
        // was during installation.
        window: () => host.window,
      }),
    { config, close: (remote) => runAll([() => apps.dispose(), () => remote.close()]) },
  );
}

/**
 * Adapts the desktop's catalog, dispatcher and approvals to what the remote side expects of apps.
 * The catalog here is a narrowed view: lists, icons, packages and scopes are looked up on demand,
 * and nothing is kept in between.
 */
function remoteApps({ apps, access, dispatcher, agents }: PhoneDeps): RemoteApps {
  const { catalog, host } = apps;
  const builtin = (appId: string) => BUNDLED_APPS.find(({ snapshot }) => snapshot.definition.id === appId);
  return new RemoteApps({
    catalog: {
      // The hidden app is left out of the list only; the lookups by id below do not filter it.
      list: () => catalog.list().apps.filter(({ id }) => id !== HIDDEN_APP),
      onChange: (listener) => catalog.onChange(listener),
      // Icons come from the bundled apps alone, so an app from elsewhere gets null.
      icon: (appId) => builtin(appId)?.icon ?? null,
      package: (appId) => host.get(appId),
      // A revision that the catalog does not trust gets an empty platform scope, not an error.
      platformScope: (appId, revision) => catalog.trusted(appId, revision)?.platformScope ?? [],
    },
    nativeViews: MOBILE_NATIVE_VIEWS,
    dispatcher,
    clock: systemClock,
    fitCards,
    // A call that needs consent becomes an approval among the desktop's interactions. It carries
    // the caller's signal and an absolute deadline: asked at time t, it expires at t + 60,000 ms.
    confirm: ({ appId, actionLabel, connectionName }, signal) =>
      agents.execution.interactions.approveCall(
        appId,
        { actionLabel, connectionName, summary: `${access.appName(appId)} asks from iPhone. Allow once?` },
        signal,
        Date.now() + CALL_APPROVAL_MS,
      ),
  });
}
