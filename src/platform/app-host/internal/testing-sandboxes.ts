/*
 * Keeps views and registered apps in plain collections, where a test can see what is open and what
 * is left. Opening takes one turn of the event loop, which lets a test end things meanwhile.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import type { Page } from '../../../shell/types.ts';
import { EntryError } from '../../registry/index.ts';
import type { ViewSandboxes } from './contract.ts';

/** Sandboxes without an engine. A view opens in the next turn unless all have been closed by then. */
export class TestSandboxes implements ViewSandboxes {
  /** The open views, by id, with their apps. */
  readonly views = new Map<string, string>();
  /** By app. */
  readonly registered = new Set<string>();
  readonly layouts: unknown[][] = [];
  readonly #shell = createMemoryShell();
  readonly #pages = new Map<string, Page>();
  #generation = 0;
  #count = 0;

  register({ id }: { id: string }) {
    this.registered.add(id);
    return {
      stop: async () => {
        // Closing removes the view from the map that is being walked, which a Map allows.
        for (const [viewId, appId] of this.views) if (appId === id) await this.closeView(viewId);
      },
      unregister: () => void this.registered.delete(id),
    };
  }

  async open(appId: string): Promise<{ viewId: string }> {
    // Remembered before the wait: if `closeViews` raises it from 0 to 1 meanwhile, the opening
    // fails and makes no view.
    const generation = this.#generation;
    await turn();
    if (generation !== this.#generation) throw new EntryError('unavailable');
    const viewId = `view ${++this.#count}`;
    this.views.set(viewId, appId);
    this.#pages.set(viewId, this.#shell.createView({}).page);
    return { viewId };
  }

  layout(...args: unknown[]): void {
    this.layouts.push(args);
  }

  async closeView(viewId: string): Promise<void> {
    this.views.delete(viewId);
    this.#pages.get(viewId)?.close();
  }

  async closeViews(): Promise<void> {
    this.#generation++;
    for (const viewId of this.views.keys()) await this.closeView(viewId);
  }

  contents(viewId: string): Page | null {
    // The page of a closed view stays in its map, so `views` decides what is open.
    return this.views.has(viewId) ? this.#pages.get(viewId)! : null;
  }
}
