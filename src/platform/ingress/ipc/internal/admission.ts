import { type AccessService, stricter } from '../../../access/index.ts';
import { type Entry, type EntryCaller, type EntryRegistry, isLiveCaller } from '../../../registry/index.ts';
import type { CallInvocations, InvocationLease } from './call-invocations.ts';
import { consentTo } from './consent.ts';

/** What a confirmation shows, for an action whose level is Ask. */
export interface AccessPrompt {
  appId: string;
  action: string;
  connectionId: string;
  args: unknown;
  name: string;
  appName: string;
  actionLabel: string;
  connectionName: string;
}

/** Resolves to true only when the call may go ahead. It closes what it shows when the signal fires. */
export type Confirm = (prompt: AccessPrompt, signal: AbortSignal) => Promise<boolean>;

export type Admission =
  { ok: true; invocation: InvocationLease | undefined } | { ok: false; code: 'unauthorized' | 'denied' };

export interface AdmissionDeps {
  access: Pick<AccessService, 'available' | 'check' | 'appName' | 'actionLabel' | 'connectionName'>;
  cap: Pick<EntryRegistry, 'get'>;
  /** The connection that this request touches, resolved anew each time. */
  resolve(): { id: string } | null;
  confirm: Confirm;
  isFromPage: boolean;
  /** This call is at Ask where others are allowed. */
  asksFirst: boolean;
  signal?: AbortSignal | undefined;
  /** Given for a call, which then gets a lease; a watch has none. */
  calls?: CallInvocations | undefined;
}

const unauthorized = { ok: false, code: 'unauthorized' } as const;

/** Whether this caller's app may use a capability entry now. */
export async function admitCapability(
  entry: Entry,
  args: unknown,
  caller: EntryCaller,
  deps: AdmissionDeps,
): Promise<Admission> {
  const appId = caller.kind === 'phone' ? null : caller.appId;
  if (!appId) return unauthorized;
  const isPresent = () => deps.cap.get(entry.name) === entry && isLiveCaller(caller);

  if (entry.appScoped) {
    const isGranted = () => deps.access.available(appId);
    if (!isGranted()) return unauthorized;
    return { ok: true, invocation: deps.calls?.create({ resource: null, isPresent, isGranted }, deps.signal) };
  }

  const action = entry.access?.action;
  const connection = action ? deps.resolve() : null;
  if (!action || !connection) return unauthorized;
  const storedLevel = () => {
    const levels = [action, ...(entry.access?.also ?? [])].map((it) => deps.access.check(appId, connection.id, it));
    return levels.reduce(stricter);
  };
  const stored = storedLevel();
  const level = stored === 'allow' && deps.asksFirst ? 'ask' : stored;
  const consent = consentTo(entry.name, level, deps.isFromPage);
  if (consent === 'refused') return unauthorized;

  // Consent to one call covers a stricter level than "allow", but an admission without consent needs "allow" to the end.
  const isGranted = () => {
    const now = storedLevel();
    return level === 'ask' ? now !== 'off' : now === 'allow';
  };
  const resource = { action, connectionId: connection.id };
  const lease = deps.calls?.create({ resource, isPresent, isGranted }, deps.signal);
  let isHandedOver = false;
  try {
    if (consent === 'needed') {
      const prompt = {
        appId,
        action,
        connectionId: connection.id,
        args: structuredClone(args),
        name: entry.name,
        appName: deps.access.appName(appId),
        actionLabel: deps.access.actionLabel(action),
        connectionName: deps.access.connectionName(connection.id),
      };
      const signal = lease?.context.signal ?? deps.signal ?? new AbortController().signal;
      const ask = () => deps.confirm(prompt, signal);
      const isAllowed = await (lease ? lease.wait(ask) : ask());
      if (lease && !lease.context.isLive()) return unauthorized;
      if (!isAllowed) return { ok: false, code: 'denied' };
    }
    if (deps.signal?.aborted || !isPresent() || !isGranted()) return unauthorized;
    if (deps.resolve()?.id !== connection.id) return unauthorized;
    isHandedOver = true;
    return { ok: true, invocation: lease };
  } catch (error) {
    if (lease && !lease.context.isLive()) return unauthorized;
    throw error;
  } finally {
    if (!isHandedOver) lease?.close();
  }
}
