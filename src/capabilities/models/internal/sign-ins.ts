import type { Credential } from '@earendil-works/pi-ai';
import { untilAborted } from '../../../platform/network/index.ts';
import { type AiConnection, aiConnectionLabel } from '../../../shared/models/ai-connection.ts';
import { ModelFailure, refreshFailureKind } from '../../../shared/models/model-failure.ts';
import { type ConnectionModels, notConnected } from './connection-models.ts';
import type { CredentialStore } from './credential-store.ts';
import { isSignInFailure, publicFailure, UNREACHED } from './provider-library.ts';

export interface SignInsDeps {
  models: ConnectionModels;
  store: Pick<CredentialStore, 'read' | 'modify'>;
  isConnected(connectionId: string): boolean;
  /** An account needs the user now, or no longer does. */
  changed(): void;
}

type SignedIn = AiConnection & { provider: string };

/** Keeps the secrets of the connections usable, and knows which accounts need a new sign-in of the user. */
export class SignIns {
  readonly #deps: SignInsDeps;
  readonly #lost = new Map<string, { reason: string; secret?: string }>();

  constructor(deps: SignInsDeps) {
    this.#deps = deps;
  }

  /** Why only the user can make the account work again, if that is so. */
  lostReason(connectionId: string): string | undefined {
    return this.#lost.get(connectionId)?.reason;
  }

  /** What the next request goes out with. A sign-in that is about to end is refreshed first. */
  async secret(connection: SignedIn, signal?: AbortSignal): Promise<string> {
    const { models, store, isConnected } = this.#deps;
    const { id, provider } = connection;
    // A stopped run ends only its own wait: the provider may have replaced the old sign-in already.
    const auth = () => models.of(id).getAuth(provider, { signal: models.signal(id) });
    try {
      if (!(await (signal ? untilAborted(signal, auth) : auth()))) throw notConnected();
    } catch (error) {
      if (!isSignInFailure(error)) throw error;
      if (!isConnected(id)) throw notConnected(); // after a deletion of all data, a mark would hit the next account
      const cause = publicFailure(error);
      const kind = refreshFailureKind(error);
      if (kind !== 'sign-in') throw new ModelFailure(kind, UNREACHED, { cause }); // the same sign-in may do later
      const reason = expiredText(connection);
      this.#lose(id, { reason });
      throw new ModelFailure(kind, reason, { cause });
    }
    const credential = await store.read(id);
    if (!credential) throw notConnected(); // disconnected meanwhile
    const secret = secretOf(credential);
    if (this.#lost.get(id)?.secret !== secret) this.accepted(id);
    return secret;
  }

  /** The secret after one that the provider has refused, or nothing when there is no other. */
  async renewed(connection: SignedIn, refused: string, signal?: AbortSignal): Promise<string | undefined> {
    await this.#deps.store.modify(connection.id, async (current) => {
      const isNewest = current?.type === 'oauth' && current.access === refused; // else another run has refreshed it
      // What counts as expired is refreshed: now, or as soon as that is possible.
      return isNewest && current.refresh ? { ...current, expires: 0 } : undefined;
    });
    const secret = await this.secret(connection, signal);
    return secret === refused ? undefined : secret;
  }

  accepted(connectionId: string): void {
    if (this.#lost.delete(connectionId)) this.#deps.changed();
  }

  /** The provider refuses the newest secret that there is. */
  refused(connection: SignedIn, secret: string): void {
    if (!this.#deps.isConnected(connection.id)) return;
    const reason = connection.authKind === 'api_key' ? refusedKeyText(connection) : expiredText(connection);
    this.#lose(connection.id, { reason, secret });
  }

  forget(connectionId: string): void {
    this.#lost.delete(connectionId);
  }

  clear(): void {
    this.#lost.clear();
  }

  #lose(connectionId: string, lost: { reason: string; secret?: string }): void {
    const isKnown = this.lostReason(connectionId) === lost.reason;
    this.#lost.set(connectionId, lost);
    if (!isKnown) this.#deps.changed();
  }
}

function secretOf(credential: Credential): string {
  return credential.type === 'oauth' ? credential.access : (credential.key ?? '');
}

function expiredText(connection: AiConnection): string {
  return `${aiConnectionLabel(connection)} sign-in expired. Reconnect it in Access.`;
}

function refusedKeyText(connection: AiConnection): string {
  return `${aiConnectionLabel(connection)} was refused. Reconnect it in Access.`;
}
