/*
 * Connects the `app.` entries that a phone can call to `RemoteApps` and gives each its limits.
 * Single answers go through `read` or `run`, while `open` starts a stream that is fed through
 * `emit`. The peer is handed on except by `app.list` and `app.watch`, and `app.mutate` alone also
 * passes a request key.
 */
import type { RemoteApps, RemoteHandlers } from '../../platform/ingress/remote/index.ts';
import { calls, shortCalls, streams } from './limits.ts';

/**
 * Taken from the keys of `RemoteHandlers`, so the object below is checked against the entries
 * declared there.
 */
type AppEntries = Extract<keyof RemoteHandlers, `app.${string}`>;

/** The small apps. */
export function appHandlers(apps: RemoteApps): Pick<RemoteHandlers, AppEntries> {
  return {
    'app.list': { ...calls(60), read: (args) => apps.list(args) },
    'app.watch': { ...streams(20, 4), open: (_args, _peer, emit) => apps.watch(emit) },
    'app.open': { ...calls(30, 8_192), run: (args, peer) => apps.open(args, peer) },
    'app.close': { ...shortCalls(60), run: (args, peer) => apps.close(args, peer) },
    'app.package': { ...calls(60), read: (args, peer) => apps.package(args, peer) },
    'app.asset': { ...calls(1_200), read: (args, peer) => apps.asset(args, peer) },
    'app.read': { ...calls(240), read: (args, peer) => apps.read(args, peer) },
    'app.mutate': { ...calls(120), run: (args, peer, requestKey) => apps.mutate(args, peer, requestKey) },
    'app.subscribe': { ...streams(60, 4), open: (args, peer, emit, end) => apps.subscribe(args, peer, emit, end) },
    'app.value': { ...calls(1_200), read: (args, peer) => apps.value(args, peer) },
  };
}
