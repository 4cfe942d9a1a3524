import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import type { Protocol } from '../../src/shell/chromium/contract.ts';
import { PipeProtocol } from '../../src/shell/chromium/engine/protocol.ts';
import { fromEngine } from '../../src/shell/chromium/pages/schemes.ts';
import { DrivenPage } from './page.ts';

const WAIT_LIMIT_MS = 20_000;
/** The empty page of a sandbox that is still to load, or of one that is gone and whose data is being deleted. */
const SANDBOX_START = 'zivra-app://start/';

type Target = Devtools.Target.TargetInfo;

/** The pages of a running program, reached through the socket that it was told to open. */
export class Remote {
  readonly #protocol: PipeProtocol;
  readonly #pages = new Map<string, Promise<DrivenPage>>();

  private constructor(protocol: PipeProtocol) {
    this.#protocol = protocol;
  }

  static async connect(path: string): Promise<Remote> {
    const socket = connect(path);
    await once(socket, 'connect');
    return new Remote(new PipeProtocol(socket, socket));
  }

  /** The window as a whole, with every view in it. */
  window(): Promise<DrivenPage> {
    return this.#find(({ url }) => url.startsWith('isolated-app://'), 'window');
  }

  /** Waits for a view whose address begins with this text or whose title is this text, and for its document. */
  async view(match: string): Promise<DrivenPage> {
    const fits = ({ url, title }: Target) => url.startsWith(match) || title === match;
    const page = await this.#find((it) => fits(it) && !it.url.startsWith(SANDBOX_START), match);
    await page.waitFor('document.readyState !== "loading"');
    return page;
  }

  /** Address and title of every view. */
  async views(): Promise<{ url: string; title: string }[]> {
    return (await this.#targets()).map(({ url, title }) => ({ url, title }));
  }

  /** A command to the engine itself rather than to one of its pages. */
  get engine(): Protocol['send'] {
    return this.#protocol.send;
  }

  close(): void {
    this.#protocol.close();
  }

  async #find(matches: (target: Target) => boolean, name: string): Promise<DrivenPage> {
    const deadline = Date.now() + WAIT_LIMIT_MS;
    for (;;) {
      const targets = await this.#targets();
      const target = targets.find(matches);
      if (target) return this.#attach(target.targetId);
      if (Date.now() > deadline) throw new Error(`no ${name} among ${JSON.stringify(targets.map(({ url }) => url))}`);
      await sleep(20);
    }
  }

  async #targets(): Promise<Target[]> {
    const { targetInfos } = await this.#protocol.send('Target.getTargets');
    return targetInfos
      .filter(({ type }) => type !== 'tab') // the engine's wrapper around a page that is listed as well
      .map((target) => ({ ...target, url: fromEngine(target.url) }));
  }

  #attach(targetId: string): Promise<DrivenPage> {
    const known = this.#pages.get(targetId);
    if (known) return known;
    const page = this.#protocol
      .send('Target.attachToTarget', { targetId, flatten: true })
      .then(({ sessionId }) => new DrivenPage(this.#protocol, sessionId));
    this.#pages.set(targetId, page);
    return page;
  }
}
