/*
 * Shows notifications through the host page and hands the page's reports to the emitter of the
 * notification they belong to. The permission and the single listener are set up once, at the
 * first `show`, and later ones share that promise. Ids link the two sides, and an entry stays
 * until the page reports an error or a close.
 */
import type { Undo } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import type { NotificationEvents, NotificationText } from './notifications.ts';
import { grantToHostPage } from './permissions.ts';

let lastId = 0;

/** Those of the host page. The engine shows them itself where the desktop has no service for them. */
export class HostNotifications {
  readonly #starting: Promise<Engine>;
  readonly #shown = new Map<string, NotificationEvents>();
  #allowed: Promise<Engine> | null = null;

  constructor(engine: Promise<Engine>) {
    this.#starting = engine;
  }

  async show({ title, body, silent = false }: NotificationText, events: NotificationEvents): Promise<Undo> {
    this.#allowed ??= this.#allow();
    const { host } = await this.#allowed;
    const id = `notification-${++lastId}`;
    // Filed before the call, since a report may arrive before the call is answered.
    this.#shown.set(id, events);
    await host.call('notify', id, title, { body, silent });
    return () => void host.call('closeNotification', id).catch(() => {}); // it is gone with the engine
  }

  async #allow(): Promise<Engine> {
    const engine = await grantToHostPage(this.#starting, 'notifications');
    engine.host.on('notification', (id: string, event: string) => this.#report(id, event));
    return engine;
  }

  #report(id: string, event: string): void {
    const events = this.#shown.get(id);
    if (event === 'error' || event === 'close') this.#shown.delete(id);
    if (event === 'error') events?.emit('failed', 'the system did not show it');
    else if (event === 'show' || event === 'click') events?.emit(event, undefined);
  }
}
