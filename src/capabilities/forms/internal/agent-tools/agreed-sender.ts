import { endsWithin } from '../../../../shared/ends-within.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FillRun } from './fill-run.ts';
import { findNavAction } from './nav-action.ts';

const DESCRIBE_MS = 5_000;

type Sender = Awaited<ReturnType<typeof findNavAction>>;

interface Agreed {
  sender: Sender;
  name: string | undefined;
}

/** What the user is told that `submit` presses, which then presses nothing else. */
export class AgreedSender {
  #agreed: Promise<Agreed> | null = null;
  #refused: string | undefined;

  /** The name of what the user did not let `submit` press, so that no click does it instead. */
  get refused(): string | undefined {
    return this.#refused;
  }

  /** At the next call: what was not taken by then was not allowed. */
  forget(): void {
    const keepName = ({ name }: Agreed) => {
      this.#refused = name;
    };
    this.#agreed?.then(keepName, () => {}); // nothing was found
    this.#agreed = null;
  }

  /** For the question to the user, which a page that hangs must not keep back. */
  async describe(fill: FillRun): Promise<Record<string, string>> {
    const agreed = findNamed(fill);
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
    this.#refused = undefined;
    if (!agreed) return findNavAction(fill);
    const { sender, name } = agreed;
    // Many pages go on to the next step with the same button under another name.
    if (!hasNode(sender) || (await nameOf(fill.bridge, sender.backendId)) === name) return sender;
    const next = await findNamed(fill); // some pages make their buttons anew all the time
    if (next.name !== name) throw new Error('the page has another button now than the one that the user allowed');
    return next.sender;
  }
}

async function findNamed(fill: FillRun): Promise<Agreed> {
  const sender = await findNavAction(fill);
  if (hasNode(sender)) return { sender, name: await nameOf(fill.bridge, sender.backendId) };
  return { sender, name: sender === null || sender === 'unclear' ? undefined : `the key ${sender.key}` };
}

function hasNode(sender: Sender): sender is Extract<Sender, { backendId: number }> {
  return sender !== null && typeof sender === 'object' && 'backendId' in sender;
}

/** Undefined once it is gone. */
async function nameOf(bridge: BrowserBridge, backendNodeId: number): Promise<string | undefined> {
  if (!(await bridge.callOnRef(backendNodeId, isConnectedNode).catch(() => false))) return undefined;
  const { nodes } = await bridge.cdpSend('Accessibility.getPartialAXTree', { backendNodeId, fetchRelatives: false });
  return String(nodes[0]?.name?.value ?? '').trim() || 'without a name';
}

/** It runs in the page. */
function isConnectedNode(this: { isConnected: boolean }): boolean {
  return this.isConnected;
}
