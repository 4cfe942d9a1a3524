import { Emitter } from '../../emitter.ts';
import type { Notification } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import { grantToHostPage } from './permissions.ts';

let lastId = 0;

/** The host page's notifications are the system's own. */
export class HostNotifications {
  readonly #starting: Promise<Engine>;
  readonly #shown = new Map<string, HostNotification['events']>();
  #allowed: Promise<Engine> | null = null;

  constructor(engine: Promise<Engine>) {
    this.#starting = engine;
  }

  notify({ title, body, silent = false }: { title: string; body: string; silent?: boolean }): Notification {
    const id = `notification-${++lastId}`;
    this.#allowed ??= this.#allow();
    const engine = this.#allowed;
    const notification = new HostNotification(() => {
      engine.then(({ host }) => host.call('closeNotification', id)).catch(() => {}); // it is gone with the engine
    });
    this.#shown.set(id, notification.events);
    engine
      .then(({ host }) => host.call('notify', id, title, { body, silent }))
      .catch((error: Error) => this.#report(id, 'error', error.message));
    return notification;
  }

  async #allow(): Promise<Engine> {
    const engine = await grantToHostPage(this.#starting, 'notifications');
    engine.host.on('notification', (id: string, event: string) => this.#report(id, event));
    return engine;
  }

  #report(id: string, event: string, reason = 'the system did not show it'): void {
    const events = this.#shown.get(id);
    if (event === 'error' || event === 'close') this.#shown.delete(id);
    if (event === 'error') events?.emit('failed', reason);
    else if (event === 'show' || event === 'click') events?.emit(event, undefined);
  }
}

class HostNotification implements Notification {
  readonly events = new Emitter<{ show: undefined; click: undefined; failed: string }>();
  readonly on = this.events.on.bind(this.events);
  readonly close: () => void;

  constructor(close: () => void) {
    this.close = close;
  }
}
