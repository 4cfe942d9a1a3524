export const ACCESS_LEVELS = ['off', 'ask', 'allow'] as const; // strictest first
export type AccessLevel = (typeof ACCESS_LEVELS)[number];

/** All that the Access screen shows, on the desktop and on the phone. */
export interface AccessState {
  policyVersion: number;
  connectors: ConnectorView[];
  apps: AppView[];
}

export interface ConnectorView {
  id: string;
  name: string;
  description: string;
  icon: string;
  group: 'desktop' | 'data' | 'account' | 'app-data';
  add?: 'sign-in';
  canSetDefault: boolean;
  actions: { id: string; label: string; kind: 'read' | 'write'; levels: AccessLevel[]; defaultLevel: AccessLevel }[];
  connections: ConnectionView[];
}

export interface ConnectionView {
  id: string;
  name: string;
  owner: string;
  isDefault: boolean;
  builtIn: boolean;
  account: string | null;
  plan: string | null;
  authKind: string | null;
}

export interface AppView {
  id: string;
  name: string;
  description: string;
  connectors: { connectorId: string; rows: AccessRow[] }[];
}

export interface AccessRow {
  connectionId: string;
  owner: boolean;
  level: AccessLevel | 'owner' | 'custom';
  actions: { actionId: string; level: AccessLevel }[];
}
