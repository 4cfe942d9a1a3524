import type { Socket } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Message, MessageBus } from 'dbus-native';
import type { Undo } from '../../types.ts';
import type { NotificationEvents, NotificationText } from './notifications.ts';

const NAME = 'org.freedesktop.Notifications';
const OBJECT = { destination: NAME, path: '/org/freedesktop/Notifications', interface: NAME };
const ICON = pathToFileURL(join(import.meta.dirname, '../host/icon.png')).href;

/** The bus may have to start the service first. */
const ANSWER_LIMIT_MS = 10_000;

/** The notification service that Linux desktops have on the user's session bus. */
export class NotificationService {
  readonly #sender: () => string;
  readonly #limitMs: number;
  readonly #shown = new Map<number, NotificationEvents>();
  #bus: Promise<MessageBus> | null = null;

  constructor(sender: () => string, limitMs = ANSWER_LIMIT_MS) {
    this.#sender = sender;
    this.#limitMs = limitMs;
  }

  /** Null where no service answers. To be asked each time, since another one may have taken its place. */
  async abilities(): Promise<string[] | null> {
    try {
      const bus = await this.#connect();
      return await bus.invoke<string[]>({ ...OBJECT, member: 'GetCapabilities' });
    } catch {
      return null;
    }
  }

  async show(
    { title, body, silent = false }: NotificationText,
    abilities: string[],
    events: NotificationEvents,
  ): Promise<Undo> {
    const bus = await this.#connect();
    const text = abilities.includes('body-markup') ? escapeMarkup(body) : body;
    // The action of this name is a click on the notification itself. Where there are none, some services ask in a box.
    const actions = abilities.includes('actions') ? ['default', 'Open'] : [];
    const hints = [['suppress-sound', ['b', silent]]];
    const id = await new Promise<number>((resolve, reject) => {
      const values = [this.#sender(), 0, ICON, title, text, actions, hints, -1];
      bus.invoke({ ...OBJECT, member: 'Notify', signature: 'susssasa{sv}i', body: values }, (error, id) => {
        if (error) return reject(error);
        this.#shown.set(id, events); // at once, for a click may come right behind
        resolve(id);
      });
    });
    events.emit('show', undefined);
    return () => void bus.invoke({ ...OBJECT, member: 'CloseNotification', signature: 'u', body: [id] });
  }

  #connect(): Promise<MessageBus> {
    this.#bus ??= this.#open();
    return this.#bus;
  }

  async #open(): Promise<MessageBus> {
    const { default: dbus } = await import('dbus-native'); // it takes a while to load
    const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = process.env;
    const busAddress = DBUS_SESSION_BUS_ADDRESS || `unix:path=${XDG_RUNTIME_DIR}/bus`;
    const bus = dbus.sessionBus({ busAddress, timeout: this.#limitMs });
    const { connection } = bus;
    (connection.stream as Socket).unref();
    connection.on('error', () => {}); // the calls tell it
    connection.on('close', () => this.#forget());
    connection.on('message', (message) => this.#hear(message));
    try {
      await bus.addMatch(`type='signal',sender='${NAME}',path='${OBJECT.path}'`);
      await bus.addMatch(`type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${NAME}'`);
    } catch (error) {
      connection.stream.destroy();
      throw error;
    }
    return bus;
  }

  #forget(): void {
    this.#bus = null;
    this.#shown.clear();
  }

  #hear({ member, body = [] }: Message): void {
    const id = body[0] as number;
    if (member === 'ActionInvoked') this.#shown.get(id)?.emit('click', undefined);
    else if (member === 'NotificationClosed') this.#shown.delete(id);
    else if (member === 'NameOwnerChanged') this.#shown.clear(); // the next service counts anew
  }
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
