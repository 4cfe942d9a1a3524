export interface AiConnection {
  /** `ai:<provider>:<n>` */
  id: string;
  /** The provider's display name. */
  name: string;
  /** What the provider tells of the account, such as its e-mail address. */
  account?: string | null;
  authKind?: string | null;
}

export function aiConnectionLabel(connection: AiConnection): string {
  return `${connection.name} · ${aiAccountLabel(connection)}`;
}

export function aiAccountLabel({ id, account, authKind }: Omit<AiConnection, 'name'>): string {
  return account || `${authKind === 'api_key' ? 'API key' : 'Account'} ${aiAccountNumber(id)}`;
}

export function aiAccountNumber(id: string): number {
  return Number(/:(\d+)$/.exec(id)?.[1] ?? 0);
}
