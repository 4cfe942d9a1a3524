import { Emitter } from '../../emitter.ts';
import type { Notification, Undo } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import { HostNotifications } from './host-notifications.ts';
import type { NotificationService } from './notification-service.ts';

export interface NotificationText {
  title: string;
  body: string;
  silent?: boolean;
}

export type NotificationEvents = Emitter<{ show: undefined; click: undefined; failed: string }>;

/**
 * The engine's own notifications offer its settings and name a sender that means nothing to the user, so where the
 * desktop has a service for them, the program speaks with that itself.
 */
export class SystemNotifications {
  readonly #host: HostNotifications;
  readonly #service: NotificationService | null;

  constructor(engine: Promise<Engine>, service: NotificationService | null) {
    this.#host = new HostNotifications(engine);
    this.#service = service;
  }

  notify(text: NotificationText): Notification {
    const events: NotificationEvents = new Emitter();
    const shown = this.#show(text, events);
    shown.catch((error: Error) => events.emit('failed', error.message));
    return {
      on: events.on.bind(events),
      close: () => void shown.then((close) => close()).catch(() => {}), // it was never there
    };
  }

  async #show(text: NotificationText, events: NotificationEvents): Promise<Undo> {
    const abilities = await this.#service?.abilities();
    return abilities ? this.#service!.show(text, abilities, events) : this.#host.show(text, events);
  }
}
