/** Loaded into the program before anything else, it reads every public address from the server that `LOCAL_WEB` names. */
import { registerHooks } from 'node:module';

registerHooks({
  resolve: (specifier, context, next) =>
    specifier.endsWith('/public-web.ts') ? { url: import.meta.url, shortCircuit: true } : next(specifier, context),
});

export class PublicWeb {
  async fetch(url: string) {
    const { pathname } = new URL(url);
    const response = await fetch(new URL(pathname, process.env.LOCAL_WEB));
    const body = await response.text();
    const contentType = response.headers.get('content-type') ?? '';
    return { url, status: response.status, contentType, body, bytes: body.length };
  }

  cancel(): void {}
  close(): void {}
}
