/** The addresses of the access pages. The router hands the parts of an address over decoded. */
export const ACCESS_ROUTES = {
  resources: '/access/resources',
  apps: '/access/apps',
  connection: (connectionId: string) => `/access/resources/${encodeURIComponent(connectionId)}`,
  connectionApp: (connectionId: string, appId: string) =>
    `/access/resources/${encodeURIComponent(connectionId)}/${encodeURIComponent(appId)}`,
  app: (appId: string) => `/access/apps/${encodeURIComponent(appId)}`,
  appConnection: (appId: string, connectionId: string) =>
    `/access/apps/${encodeURIComponent(appId)}/${encodeURIComponent(connectionId)}`,
  set: (setKey: string) => `/access/sets/${encodeURIComponent(setKey)}`,
};
