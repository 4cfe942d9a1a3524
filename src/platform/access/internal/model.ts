import type { AccessLevel } from '../../../shared/access-state.ts';

export { ACCESS_LEVELS, type AccessLevel } from '../../../shared/access-state.ts';

/** One thing that a connector does. */
export interface ConnectorAction {
  /** `<connector id>.<verb>`, unique in the whole system. */
  id: string;
  label: string;
  kind: 'read' | 'write';
  defaultLevel?: AccessLevel;
  /** The levels that the user may choose; all three when absent. */
  levels?: readonly AccessLevel[];
  /** The sentence on the approval card. */
  summary?: string;
  /** The agent tools that this action gates. */
  tools: readonly string[];
}

/** A kind of resource, as the module that owns it declares it. */
export interface ConnectorManifest {
  id: string;
  name: string;
  description: string;
  icon: string;
  group: 'desktop' | 'data' | 'account' | 'app-data';
  multiple: boolean;
  add?: 'sign-in';
  actions: readonly ConnectorAction[];
}

/** Owns what belongs to no app. */
export const USER = 'user';

/** One resource of a connector. */
export interface AccessConnection {
  /** Begins with the connector's id and a colon. */
  id: string;
  connectorId: string;
  name: string;
  /** `user`, or the id of the app that owns the resource. */
  owner: string;
  ref: string;
  isDefault: boolean;
  account?: string | null;
  plan?: string | null;
  authKind?: string | null;
}

export interface AccessApp {
  id: string;
  name: string;
  description: string;
  connectors: readonly string[];
  /** The most that the app may ever do; every action of its connectors when absent. */
  actions?: readonly string[];
  /** Connectors on which the app works with the data of all apps. */
  crossAppConnectors?: readonly string[];
  appDefaults?: Readonly<Record<string, AccessLevel>>;
  /** What the app does with the data of other apps. */
  uses?: readonly { connection: string; actions: readonly string[] }[];
}

export interface AccessRegistration {
  connectors: readonly ConnectorManifest[];
  apps: readonly AccessApp[];
  connections: readonly AccessConnection[];
}
