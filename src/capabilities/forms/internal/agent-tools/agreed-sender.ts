import { endsWithin } from '../../../../shared/ends-within.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FillRun } from './fill-run.ts';
import { readOrigin } from './nav-action.page.js';
import { findNavAction } from './nav-action.ts';
import { takeChosenSender } from './sending-guard.page.js';

const DESCRIBE_MS = 5_000;

type Sender = Awaited<ReturnType<typeof findNavAction>>;

interface Agreed {
  sender: Sender;
  name: string | undefined;
  /** Of the page. */
  origin: unknown;
}

/** What the user is told that `submit` presses, which then presses nothing else. */
export class AgreedSender {
  #agreed: Promise<Agreed> | null = null;
  #refused: Promise<Agreed> | null = null;

  /** At the next call: what was not taken by then may not have been allowed, so it needs a new question. */
  forget(): void {
    this.#refused = this.#agreed ?? this.#refused;
    this.#agreed = null;
  }

  /** The name of what the user did not let `submit` press on this site, so that no click does it instead. */
  async refusedOn(fill: FillRun): Promise<string | undefined> {
    const refused = await this.#refused?.catch(() => null); // nothing was found
    return refused && refused.origin === (await originOf(fill)) ? refused.name : undefined;
  }

  /** For the question to the user, which a page that hangs must not keep back. */
  async describe(fill: FillRun): Promise<Record<string, string>> {
    const agreed = findNamed(fill, { isKept: true }); // `submit` may be called again
    this.#agreed = agreed;
    let button: string | undefined;
    const naming = agreed.then(({ name }) => {
      button = name;
    });
    await endsWithin(DESCRIBE_MS, naming).catch(() => {}); // `submit` says what is wrong
    return button === undefined ? {} : { button };
  }

  /** Finds one where the user was not asked. */
  async take(fill: FillRun): Promise<Sender> {
    const agreed = await this.#agreed;
    this.#agreed = null;
    this.#refused = null;
    if (!agreed) return findNavAction(fill);
    const { sender, name } = agreed;
    const chosen = await fill.bridge.evaluate(takeChosenSender); // puts the focus back for a key
    if (sender === null || sender === 'unclear') return sender;
    if ('key' in sender) return chosen === sender.key ? sender : null; // the user has sent it
    // Many pages go on to the next step with the same button under another name.
    if ((await nameOf(fill.bridge, sender.backendId)) === name) return sender;
    const next = await findNamed(fill); // some pages make their buttons anew all the time
    if (next.name !== name) {
      throw new Error('the button that the user allowed is gone or has another name: read the page, then call submit');
    }
    return next.sender;
  }
}

async function findNamed(fill: FillRun, options = { isKept: false }): Promise<Agreed> {
  const [sender, origin] = await Promise.all([findNavAction(fill, options), originOf(fill)]);
  if (sender === null || sender === 'unclear') return { sender, origin, name: undefined };
  if ('key' in sender) return { sender, origin, name: `${sender.key} key` };
  const name = await nameOf(fill.bridge, sender.backendId);
  if (name !== undefined || !options.isKept) return { sender, origin, name };
  await fill.bridge.evaluate(takeChosenSender); // it has left the page
  return findNamed(fill);
}

function originOf({ bridge }: FillRun): Promise<unknown> {
  return bridge.evaluate(readOrigin);
}

/** Undefined once it is gone. */
async function nameOf(bridge: BrowserBridge, backendNodeId: number): Promise<string | undefined> {
  if (!(await bridge.callOnRef(backendNodeId, isConnectedNode).catch(() => false))) return undefined;
  const { nodes } = await bridge.cdpSend('Accessibility.getPartialAXTree', { backendNodeId, fetchRelatives: false });
  return String(nodes[0]?.name?.value ?? '').trim() || '(no name)';
}

/** It runs in the page. */
function isConnectedNode(this: { isConnected: boolean }): boolean {
  return this.isConnected;
}
