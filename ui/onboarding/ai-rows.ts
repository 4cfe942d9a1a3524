/*
 * Turns the connected AI accounts and the known providers into the rows of the onboarding list.
 * Each featured provider has one row, which shows its first connected account or else an
 * invitation to sign in. The other accounts become extra rows, so no account is shown twice.
 */
import type { AccessState, ConnectionView } from '../../src/shared/access-state.ts';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { aiConnections, connectionProvider } from '../access/ai-providers.ts';

const SUBSCRIPTION = 'Sign in with your subscription';

const FEATURED_AI_PROVIDERS = [
  { providerId: 'openai-codex', name: 'Codex', line: 'Sign in with your ChatGPT account' },
  { providerId: 'xai', name: 'Grok', line: SUBSCRIPTION },
  { providerId: 'meta', name: 'Muse', line: SUBSCRIPTION },
];

export interface AiRow {
  /** Of the connected account, or the provider's. */
  id: string;
  providerId: string;
  name: string;
  line: string;
  isConnected: boolean;
  /** None while the provider cannot be signed in to. */
  provider?: ProviderStatus | undefined;
}

export interface AiRows {
  /** Connected accounts beside those of the featured providers. */
  extra: AiRow[];
  featured: AiRow[];
  /** The name of the user's first AI account. */
  firstName: string | null;
}

export function onboardingAiRows(state: AccessState | null, providers: ProviderStatus[]): AiRows {
  const connections = aiConnections(state);
  // Has one entry for each featured provider, in the same order, with undefined where no account
  // is connected. The lookup by index below relies on that.
  const matches = FEATURED_AI_PROVIDERS.map(({ providerId }) =>
    connections.find(({ id }) => connectionProvider(id) === providerId),
  );
  return {
    extra: connections.filter((it) => !matches.includes(it)).map(accountRow),
    featured: FEATURED_AI_PROVIDERS.map(({ providerId, name, line }, index) => {
      const provider = providers.find(({ id }) => id === providerId);
      // With only an xai account the matches are undefined, that account, undefined: the second
      // row is connected and the other two offer a sign-in.
      const match = matches[index];
      return match
        ? { ...accountRow(match), provider }
        : { id: providerId, providerId, name: provider?.name ?? name, line, isConnected: false, provider };
    }),
    firstName: connections[0]?.name ?? null,
  };
}

function accountRow(connection: ConnectionView): AiRow {
  const { id, name, authKind } = connection;
  const providerId = connectionProvider(id);
  const featured = FEATURED_AI_PROVIDERS.find((it) => it.providerId === providerId);
  // Only used when the account has neither an address nor a plan to show.
  const how = authKind === 'api_key' ? 'API key' : (featured?.line ?? SUBSCRIPTION);
  return { id, providerId, name, line: aiAccountLine(connection, how), isConnected: true };
}

export function aiAccountLine({ account, plan }: Pick<ConnectionView, 'account' | 'plan'>, otherwise: string): string {
  // Null and empty parts fall out before the join, so a plan alone gives Pro without a separator.
  return [account, plan].filter(Boolean).join(' · ') || otherwise;
}
