/*
 * Declares the connector for reading public web data and the one connection that belongs to it.
 * They are tied by `connectorId`, and the single read action starts at the level 'ask'.
 */
import type { AccessConnection, ConnectorManifest } from '../../platform/access/index.ts';

export const WEB_CONNECTOR: ConnectorManifest = {
  id: 'web',
  name: 'Public web',
  description: 'Read public APIs and news feeds without browser sign-in.',
  icon: 'globe',
  group: 'desktop',
  multiple: false,
  actions: [
    {
      id: 'web.read',
      label: 'Read public data',
      kind: 'read',
      defaultLevel: 'ask',
      summary: 'Send the requested URL and query values to a public HTTPS server. Browser cookies are not sent.',
      tools: [],
    },
  ],
};

/**
 * Owned by the user and not by an app, unlike the connections for scripts. It is the default and
 * the connector allows no second one, so uses name the fixed id `web:public`.
 */
export const WEB_CONNECTION: AccessConnection = {
  id: 'web:public',
  connectorId: 'web',
  name: 'Public HTTPS',
  owner: 'user',
  ref: 'public',
  isDefault: true,
};
