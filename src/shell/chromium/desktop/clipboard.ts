/*
 * Reads and writes the system clipboard through functions of the host page. Both directions wait
 * for one shared promise, which settles once the engine runs and has granted the page both
 * permissions.
 */
import type { Clipboard } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import { grantToHostPage } from './permissions.ts';

export class HostClipboard implements Clipboard {
  readonly #starting: Promise<Engine>;
  #allowed: Promise<Engine> | null = null;

  constructor(engine: Promise<Engine>) {
    this.#starting = engine;
  }

  async readText(maxLength: number): Promise<string> {
    return (await this.#allow()).host.call('readClipboard', maxLength);
  }

  async writeText(text: string): Promise<void> {
    await (await this.#allow()).host.call('writeClipboard', text);
  }

  #allow(): Promise<Engine> {
    // Stored before it settles, so that overlapping calls share one grant.
    this.#allowed ??= grantToHostPage(this.#starting, 'clipboard-read', 'clipboard-write');
    return this.#allowed;
  }
}
