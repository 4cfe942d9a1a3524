import { setGlobalProxyFromEnv } from 'node:http';

const NAMES = ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY'];
const THIS_COMPUTER = ['localhost', '127.0.0.1', '::1'];

/**
 * Sends requests over the machine's proxy, as Chromium does by itself. One that Node cannot use, such as a SOCKS proxy,
 * stays unused. The variables then name the proxies as Node wants them, for connections with an agent of their own.
 */
export function takeProxy(env: NodeJS.ProcessEnv): () => void {
  const proxies = NAMES.flatMap((name) => {
    const address = env[name];
    if (!address) return [];
    if (!address.includes('://')) env[name] = `http://${address}`;
    return [[name, env[name]]];
  });
  const direct = [env.no_proxy ?? env.NO_PROXY, ...THIS_COMPUTER].filter(Boolean).join();
  try {
    return setGlobalProxyFromEnv({ ...Object.fromEntries(proxies), no_proxy: direct });
  } catch {
    return () => {};
  }
}
