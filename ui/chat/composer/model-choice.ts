import { modelBeside } from '../../../src/shared/chat/model-beside.ts';
import { type AiConnection, aiConnectionLabel } from '../../../src/shared/models/ai-connection.ts';
import { formatModelRef, parseModelRef } from '../../../src/shared/models/model-ref.ts';
import type { ProviderStatus } from '../../../src/shared/platform-contracts/models.ts';
import type { ChatModelList } from '../../../src/shared/sdk/index.ts';

export type Account = ChatModelList['connections'][number];

/** A connected AI account that no longer works, with the way to mend it. */
export interface ReconnectRow {
  connectionId: string;
  provider: ProviderStatus;
  label: string;
  fix: 'sign-in' | 'access';
}

/** The model that a message without a new pick goes to, as the chat service will decide it. */
export function pickModel(
  picked: string | undefined,
  stored: string | null | undefined,
  models: ChatModelList | undefined,
): string | null | undefined {
  if (!models) return undefined;
  const offered = models.connections.flatMap((group) => group.models.map(({ ref }) => ref));
  return [picked, stored].find((ref) => ref && offered.includes(ref)) ?? modelBeside(stored, models) ?? models.default;
}

/** The same model on another account, or the first one that this has. */
export function modelOn({ connection, models }: Account, model: string): string | undefined {
  const same = formatModelRef({ connection, modelId: parseModelRef(model)?.modelId ?? '' });
  return (models.find(({ ref }) => ref === same) ?? models[0])?.ref;
}

/** The picks of all chats once this account has taken the place of the other. */
export function picksOn(added: Account, connectionId: string, picks: Record<string, string>): Record<string, string> {
  const isReplaced = (ref: string) => parseModelRef(ref)?.connection === connectionId;
  return Object.fromEntries(
    Object.entries(picks).map(([slot, ref]) => [slot, (isReplaced(ref) && modelOn(added, ref)) || ref]),
  );
}

/** The accounts whose models can be used, and those that need the user first. */
export function reconnectRows(
  models: ChatModelList,
  providers: ProviderStatus[],
  aiConnections: AiConnection[],
): { groups: ChatModelList['connections']; reconnect: ReconnectRow[] } {
  const labelOf = (connectionId: string, provider: ProviderStatus) =>
    models.connections.find((it) => it.connection === connectionId)?.label ??
    aiConnectionLabel(aiConnections.find((it) => it.id === connectionId) ?? { id: connectionId, name: provider.name });
  const reconnect = providers.flatMap((provider) =>
    provider.connectionErrors.map(
      ({ connectionId }): ReconnectRow => ({
        connectionId,
        provider,
        label: labelOf(connectionId, provider),
        fix: provider.authKinds.includes('oauth') ? 'sign-in' : 'access',
      }),
    ),
  );
  const isBroken = (connectionId: string) => reconnect.some((it) => it.connectionId === connectionId);
  return { groups: models.connections.filter((it) => !isBroken(it.connection)), reconnect };
}
