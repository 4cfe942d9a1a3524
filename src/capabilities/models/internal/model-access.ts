import type { Api, AuthInteraction, Model, Models } from '@earendil-works/pi-ai';
import type { AccessConnection, AccessService } from '../../../platform/access/index.ts';
import type { ScopedSettings } from '../../../platform/db/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { Listeners } from '../../../shared/listeners.ts';
import { aiConnectionLabel } from '../../../shared/models/ai-connection.ts';
import { ModelFailure } from '../../../shared/models/model-failure.ts';
import { formatModelRef, type ModelRef } from '../../../shared/models/model-ref.ts';
import type { AuthKind, ProviderStatus } from '../../../shared/platform-contracts/models.ts';
import type { ModelCatalog } from '../../../shared/sdk/index.ts';
import { AI_CONNECTOR } from '../connector.ts';
import { type AccountInfo, accountInfo } from './account-info.ts';
import { answeringModels } from './answering-models.ts';
import { endedByRefusal } from './browser-refusal.ts';
import { aiConnectionId, parseAiConnectionId, requireAiConnectionId } from './connection-id.ts';
import { type ConnectionModels, notConnected } from './connection-models.ts';
import type { CredentialStore } from './credential-store.ts';
import { offeredModels } from './offered-models.ts';
import { publicFailure } from './provider-library.ts';
import { providerStatus, reconnectText } from './provider-status.ts';
import { ALLOWED_PROVIDERS, authKinds, providerName } from './providers.ts';
import { SignIns } from './sign-ins.ts';

export type LoginInteraction = AuthInteraction & { signal: AbortSignal };

/** Signs in and leaves the credential in the store, under the connection's id. */
export type RunLogin = (login: {
  connectionId: string;
  providerId: string;
  interaction: LoginInteraction;
}) => Promise<unknown>;

export interface ModelAccessDeps {
  models: ConnectionModels;
  store: CredentialStore;
  access: Pick<AccessService, 'connections' | 'addConnection' | 'deleteConnection'>;
  settings: ScopedSettings;
  /** The provider library's own sign-in when absent. */
  runLogin?: RunLogin;
}

/** What a run needs to talk to its model. */
export interface ModelSelection {
  connection: string;
  modelId: string;
  model: Model<Api>;
  models: Models;
}

interface AiConnection extends AccessConnection {
  provider: string;
  n: number;
}

export const CANCELLED = 'Sign-in was cancelled';

/**
 * The AI accounts that the user has connected, each a row in access control and a sealed credential, and the models
 * that they offer.
 */
export class ModelAccess {
  readonly #deps: ModelAccessDeps;
  readonly #signIns: SignIns;
  /** Ids that are being connected. They stay taken also while everything else is deleted. */
  readonly #reserved = new Set<string>();
  readonly #changes = new Listeners();
  readonly #replacements = new Listeners<ReadonlyMap<string, string>>();

  constructor(deps: ModelAccessDeps) {
    this.#deps = deps;
    this.#signIns = new SignIns({
      ...deps,
      isConnected: (connectionId) => this.#find(connectionId) !== undefined,
      changed: () => this.#changes.emit(),
    });
  }

  onChange(listener: () => void): () => void {
    return this.#changes.listen(listener);
  }

  /** When an account takes the place of another, hears the new references of the models that it offers, by the old ones. */
  onReplace(listener: (models: ReadonlyMap<string, string>) => void): () => void {
    return this.#replacements.listen(listener);
  }

  async providers(): Promise<ProviderStatus[]> {
    const connections = this.#connections();
    const kinds = await this.#readableKinds(connections);
    return ALLOWED_PROVIDERS.map((provider) => {
      const own = connections.filter((connection) => connection.provider === provider.id);
      const states = own.map(({ id }) => ({ id, kind: kinds.get(id), authError: this.#signIns.lostReason(id) }));
      return providerStatus(provider, states);
    });
  }

  /** Whether the connection's sign-in could not be refreshed, or is refused by the provider. */
  needsReconnect(connectionId: string): boolean {
    return this.#signIns.lostReason(connectionId) !== undefined;
  }

  /** Returns the id of the new connection. */
  async login(providerId: string, interaction: LoginInteraction): Promise<string> {
    const { store, runLogin = this.#runLibraryLogin } = this.#deps;
    const refuseIfCancelled = () => {
      if (interaction.signal.aborted) throw new Error(CANCELLED);
    };
    return this.#connect(providerId, 'oauth', async (connectionId) => {
      await runLogin({ connectionId, providerId, interaction });
      refuseIfCancelled();
      const credential = await store.read(connectionId);
      if (!credential) throw new Error('Sign-in stored no credential');
      const offered = offeredModels(await this.#deps.models.of(connectionId).getAvailable(providerId));
      const info = await accountInfo(providerId, credential);
      refuseIfCancelled();
      if (offered.length === 0) {
        throw new Error('This account has no model that can be used here. Check what its plan or company allows.');
      }
      return info;
    });
  }

  /** Returns the id of the new connection. The key is not tried: a wrong one shows with the first run that uses it. */
  async saveApiKey(providerId: string, text: string): Promise<string> {
    if (!authKinds(providerId).includes('api_key')) {
      throw new Error(`${providerName(providerId)} does not take an API key`);
    }
    const key = text.trim();
    if (!key) throw new Error('Enter an API key');
    // No provider gives out others, and a request that cannot be sent fails with a text that quotes the key.
    if (!/^[!-~]+$/.test(key)) throw new Error('An API key has no line breaks, spaces or accents. Copy it again.');
    return this.#connect(providerId, 'api_key', async (connectionId) => {
      await this.#deps.store.modify(connectionId, async () => ({ type: 'api_key', key }));
      return { account: null, plan: null };
    });
  }

  async disconnect(connectionId: string, replacedBy?: string): Promise<void> {
    const { store, models, access } = this.#deps;
    const successor = replacedBy && this.#find(replacedBy);
    if (!this.#find(connectionId) || (replacedBy && !successor)) throw new Error('Unknown AI connection');
    const offered = successor ? await this.#offered(successor) : [];
    const deleted = store.delete(connectionId);
    models.forget(connectionId); // else the deletion would wait for a refresh under way
    await deleted;
    if (successor) {
      // First, for a program that is killed in between must not leave anything on an account that is gone.
      const refOn = (connection: string, { id }: Model<Api>) => formatModelRef({ connection, modelId: id });
      this.#replacements.emit(new Map(offered.map((it) => [refOn(connectionId, it), refOn(successor.id, it)])));
    }
    access.deleteConnection(connectionId, replacedBy);
    this.#signIns.forget(connectionId);
    this.#deleteLateWrite(connectionId);
    this.#changes.emit();
  }

  /** The account that the user has made the default comes first: new chats start there. */
  async workloadModels(): Promise<ModelCatalog['connections']> {
    const connections = this.#connections().sort((a, b) => Number(b.isDefault) - Number(a.isDefault));
    const kinds = await this.#readableKinds(connections);
    const groups = connections
      .filter(({ id }) => kinds.has(id))
      .map(async (connection) => ({
        connection: connection.id,
        label: aiConnectionLabel(connection),
        models: (await this.#offered(connection)).map(({ id, name }) => ({
          ref: formatModelRef({ connection: connection.id, modelId: id }),
          id,
          name,
        })),
      }));
    return (await Promise.all(groups)).filter(({ models }) => models.length > 0);
  }

  /** Refreshes an expired sign-in first, so that it fails before the run starts. */
  async resolve({ connection: connectionId, modelId }: ModelRef): Promise<ModelSelection> {
    const { models, store } = this.#deps;
    const { provider } = requireAiConnectionId(connectionId);
    const connection = this.#find(connectionId);
    if (!connection) throw notConnected();
    if (!(await store.read(connectionId))) throw new ModelFailure('sign-in', reconnectText(provider));
    const model = (await this.#offered(connection)).find(({ id }) => id === modelId);
    if (!model) {
      throw new Error(`Model '${formatModelRef({ connection: connectionId, modelId })}' cannot run a workload`);
    }
    const signIns = this.#signIns;
    await signIns.secret(connection);
    const answering = answeringModels(models.of(connectionId), {
      secret: (signal) => signIns.secret(connection, signal),
      accepted: () => signIns.accepted(connectionId),
      renewed: (refused, signal) => signIns.renewed(connection, refused, signal),
      refused: (secret) => signIns.refused(connection, secret),
    });
    return { connection: connectionId, modelId, model, models: answering };
  }

  /** Run once at the start: removes the connections of earlier versions and the credentials that belong to none. */
  removeOldConnections(warn: (text: string) => void): void {
    const { access, store } = this.#deps;
    for (const { id } of access.connections(AI_CONNECTOR.id)) {
      if (!parseAiConnectionId(id)) access.deleteConnection(id);
    }
    try {
      store.deleteUnlisted(this.#connections().map(({ id }) => id));
    } catch (error) {
      const code = (error as NodeJS.ErrnoException).code ?? 'unknown';
      warn(`Credential sweep skipped (${code}): ${errorMessage(error)}`);
    }
  }

  /** For the deletion of all data, which tells everybody by itself. */
  clear(): void {
    this.#signIns.clear();
    this.#deps.models.clear();
    this.#deps.store.clearAll();
  }

  #connections(): AiConnection[] {
    return this.#deps.access.connections(AI_CONNECTOR.id).flatMap((connection) => {
      const parsed = parseAiConnectionId(connection.id);
      return parsed ? [{ ...connection, ...parsed }] : [];
    });
  }

  #find(connectionId: string): AiConnection | undefined {
    return this.#connections().find(({ id }) => id === connectionId);
  }

  async #readableKinds(connections: readonly AiConnection[]): Promise<Map<string, AuthKind>> {
    const listed = await this.#deps.store.list(connections.map(({ id }) => id));
    return new Map(listed.map(({ connectionId, type }) => [connectionId, type]));
  }

  /** Some plans hold only a part of the provider's models. */
  async #offered({ id, provider }: AiConnection): Promise<Model<Api>[]> {
    return offeredModels(await this.#deps.models.of(id).getAvailable(provider));
  }

  /** A new connection with the credential that `obtain` leaves in the store, or nothing of it. */
  async #connect(
    provider: string,
    authKind: AuthKind,
    obtain: (connectionId: string) => Promise<AccountInfo>,
  ): Promise<string> {
    const id = this.#reserve(provider);
    try {
      const info = await obtain(id);
      this.#deps.access.addConnection(newConnection(id, authKind, info));
    } catch (error) {
      await this.#discard(id);
      throw error;
    } finally {
      this.#reserved.delete(id);
    }
    this.#changes.emit();
    return id;
  }

  /** No id is used twice, so that a model chosen in an old conversation never runs on a newer account. */
  #reserve(provider: string): string {
    const { settings } = this.#deps;
    const key = `models.last_ai_index.${provider}`;
    const last = Number(settings.get(key) ?? 0);
    const taken = [...this.#connections().map(({ id }) => id), ...this.#reserved]
      .map(requireAiConnectionId)
      .filter((it) => it.provider === provider);
    const n = 1 + Math.max(0, Number.isSafeInteger(last) ? last : 0, ...taken.map((it) => it.n));
    settings.set(key, String(n));
    const id = aiConnectionId(provider, n);
    this.#reserved.add(id);
    return id;
  }

  async #discard(connectionId: string): Promise<void> {
    await this.#deps.store.delete(connectionId).catch(() => {}); // the next start deletes what belongs to no connection
    this.#deps.models.forget(connectionId);
    this.#deleteLateWrite(connectionId);
  }

  /** The provider library may still write after a cancelled sign-in or a refresh that was under way. */
  #deleteLateWrite(connectionId: string): void {
    this.#deps.store.delete(connectionId).catch(() => {});
  }

  #runLibraryLogin: RunLogin = async ({ connectionId, providerId, interaction }) => {
    try {
      const models = this.#deps.models.of(connectionId);
      await endedByRefusal(interaction, (watched) => models.login(providerId, 'oauth', watched));
    } catch (error) {
      throw publicFailure(error);
    }
  };
}

/** How access control knows a new account. */
export function newConnection(id: string, authKind: AuthKind, info: AccountInfo): AccessConnection {
  const { provider } = requireAiConnectionId(id);
  const name = providerName(provider);
  return { id, connectorId: AI_CONNECTOR.id, name, owner: 'user', ref: provider, isDefault: false, ...info, authKind };
}
