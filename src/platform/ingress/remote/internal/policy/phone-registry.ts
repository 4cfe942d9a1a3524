import type { TSchema } from 'typebox';
import type { Entry, EntryRegistry } from '../../../../registry/index.ts';
import { BUNDLE_SCHEMAS } from '../phone-entries/bundle.ts';
import type { MutateHandler, ReadHandler, RemoteHandlers, SubscribeHandler } from './handlers.ts';

/** An entry as the phone's sessions serve it. */
export type PhoneEntry = { name: string; since: number; args: TSchema; result: TSchema } & (
  | ({ kind: 'read' } & ReadHandler<unknown, unknown>)
  | ({ kind: 'mutate' } & MutateHandler<unknown, unknown>)
  | ({ kind: 'subscribe' } & SubscribeHandler<unknown, unknown>)
);

/** In the order of the bundle. */
export type PhoneRegistry = ReadonlyMap<string, PhoneEntry>;

export function phoneRegistry(handlers: RemoteHandlers): PhoneRegistry {
  const served: Record<string, object> = handlers;
  return new Map(
    Object.entries(BUNDLE_SCHEMAS).map(([name, entry]) => [
      name,
      { ...served[name], ...entry, name } as object as PhoneEntry,
    ]),
  );
}

/** Takes the names among the capabilities, so that no module and no app can put something of its own there. */
export function reserveNames(cap: EntryRegistry, registry: PhoneRegistry): void {
  const refuse = () => {
    throw new Error('this entry serves the phone only');
  };
  cap.register(
    [...registry.values()].map(({ name, kind, args, result, since, limits }): Entry => {
      const entry = { name, args, result, owner: 'ingress-remote', remote: { since, limits } };
      if (kind === 'read') return { ...entry, kind, read: refuse };
      return kind === 'mutate' ? { ...entry, kind, run: refuse } : { ...entry, kind, open: refuse };
    }),
  );
}
