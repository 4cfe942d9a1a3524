const DEFAULT_DEV_PORT = '5173';

/** The port of the development server that serves the user interface. Everybody takes it from here. */
export function uiDevPort(env: NodeJS.ProcessEnv = process.env): string {
  return env.ZIVRA_DEV_PORT || DEFAULT_DEV_PORT;
}

/** The address of a page of the user interface; without a name that of its main page. */
export function uiPageUrl(isDev: boolean, devPort: string, page = ''): string {
  if (!isDev) return `app://local/${page}`;
  return page ? `http://localhost:${devPort}/${page}` : `http://localhost:${devPort}`;
}

export function isUiUrl(url: string): boolean {
  return url.startsWith('app://local/') || /^http:\/\/localhost:\d+(\/|$)/.test(url);
}
