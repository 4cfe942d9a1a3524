import type { BrowserBridge } from '../browser-bridge.port.ts';
import { currentDocument } from './field-index.ts';

/** What the refs mean that the model has read last. Other tools take snapshots of their own, which number them anew. */
export class SnapshotRefs {
  #document = '';
  #elements: ReadonlyMap<number, number> = new Map();

  /** For the model. */
  async snapshot(bridge: BrowserBridge, interactiveOnly: boolean): Promise<string> {
    const document = await currentDocument(bridge); // first: refs of a page that comes meanwhile must not count for this one
    const text = await bridge.snapshot(interactiveOnly);
    this.#elements = await bridge.snapshotRefs();
    this.#document = document;
    return text;
  }

  /** The element of a ref such as "e34", or null when the tab shows another document by now. */
  async find(bridge: BrowserBridge, ref: string): Promise<number | null> {
    const element = this.#elements.get(Number(ref.slice(1)));
    return element !== undefined && this.#document === (await currentDocument(bridge)) ? element : null;
  }
}
