import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ShellIpc } from '../../ipc.ts';
import type { Page, ViewOptions } from '../../types.ts';
import type { PagePlace } from '../contract.ts';
import { ChromiumPage } from '../pages/page.ts';
import { ChromiumSession } from '../pages/session.ts';
import type { WindowPlace } from '../window/places.ts';
import { ChromiumView } from '../window/view.ts';
import { startTestEngine, type TestEngine } from './engine.ts';

/** A real engine with sessions, pages and a web site for them. */
export interface TestPages extends TestEngine {
  readonly ipc: ShellIpc;
  /** `http://127.0.0.1:PORT`. Other origins: the same port under `localhost` and its subdomains. */
  readonly site: string;
  session(partition?: string): ChromiumSession;
  /** One that nobody sees and that is awake all the same. The place may be open already. */
  openPage(options?: ViewOptions, place?: WindowPlace): ChromiumPage;
  /** One that the user sees, once it has its bounds and order. */
  openView(options?: ViewOptions): ChromiumView;
}

export async function startTestPages(
  answer: (request: IncomingMessage, response: ServerResponse) => void,
  options?: { headless: boolean },
): Promise<TestPages> {
  const engine = await startTestEngine(options);
  const server: Server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { protocol, host, openPlace } = engine;
  const ipc = new ShellIpc();
  const sessions = new Map<string, ChromiumSession>();
  const session = (partition = 'persist:test') => {
    const known = sessions.get(partition);
    const made = known ?? new ChromiumSession({ partition, protocol, openPlace: () => openPlace(partition) });
    sessions.set(partition, made);
    return made;
  };
  const viewIn = (place: WindowPlace, options: ViewOptions) => new ChromiumView(host, place.id, openIn(place, options));
  const openIn = (place: WindowPlace, options: ViewOptions): ChromiumPage => {
    const { partition } = options;
    const openView = (opened: PagePlace) => viewIn(opened as WindowPlace, { partition });
    return new ChromiumPage({ protocol, place, session: session(partition), ipc, options, openView });
  };
  return {
    ...engine,
    ipc,
    site: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    session,
    openPage(options = {}, place = openPlace(options.partition)) {
      const page = openIn(place, options);
      page.setThrottling(false);
      return page;
    },
    openView: (options = {}) => viewIn(openPlace(options.partition), options),
    async close() {
      await engine.close();
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Runs a script in the page's own world, as the page itself would. */
export async function evaluate(page: Page, expression: string): Promise<unknown> {
  if (!page.debugger.isAttached) await page.debugger.attach();
  const answer = (await page.debugger.send('Runtime.evaluate', {
    expression,
    returnByValue: true,
    awaitPromise: true,
    userGesture: true,
  })) as { result: { value: unknown }; exceptionDetails?: { exception?: { description?: string }; text: string } };
  const { exceptionDetails: failure } = answer;
  if (failure) throw new Error(failure.exception?.description ?? failure.text);
  return answer.result.value;
}
