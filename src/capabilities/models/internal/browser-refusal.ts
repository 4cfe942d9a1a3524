import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import type { IncomingMessage } from 'node:http';
import type { LoginInteraction } from './model-access.ts';

/** Tells of every request to an HTTP server of this process, before the server sees it. */
const REQUESTS = 'http.server.request.start';

/**
 * Runs a sign-in of the provider library, and ends it when the browser comes back without the user's consent: several of
 * its flows tell only the browser, and wait on.
 */
export async function endedByRefusal(
  interaction: LoginInteraction,
  login: (interaction: LoginInteraction) => Promise<unknown>,
): Promise<void> {
  const refusal = new AbortController();
  const signal = AbortSignal.any([interaction.signal, refusal.signal]);
  let page: URL | null = null;
  const onRequest = (message: unknown) => {
    const { request } = message as { request: IncomingMessage };
    if (page && isRefusal(request, page)) refusal.abort(new Error('Sign-in was refused'));
  };
  subscribe(REQUESTS, onRequest);
  try {
    await login({
      signal,
      notify(event) {
        if (event.type === 'auth_url') page = URL.parse(event.url);
        interaction.notify(event);
      },
      prompt: (prompt) =>
        interaction.prompt({ ...prompt, signal: prompt.signal ? AbortSignal.any([signal, prompt.signal]) : signal }),
    });
  } finally {
    unsubscribe(REQUESTS, onRequest);
  }
}

/** Whether the request is the answer of the page that asked for consent. Any other page could send one like it. */
function isRefusal({ url = '', socket }: IncomingMessage, page: URL): boolean {
  const target = URL.parse(page.searchParams.get('redirect_uri') ?? '');
  const answer = URL.parse(`http://localhost${url}`);
  return (
    answer !== null &&
    target !== null &&
    Number(target.port) === socket.localPort &&
    answer.pathname === target.pathname &&
    answer.searchParams.has('error') &&
    answer.searchParams.get('state') === page.searchParams.get('state')
  );
}
