/*
 * Asks the user through the host page and turns the outcome into a promise. Each open message box
 * has an entry in `#open` under its id, and the first of several events settles it: a button, an
 * abort, the closing of its window, a failed call or the end of the connection. The file dialog
 * also starts in the host page, but the paths are read over the protocol. Error boxes do not wait
 * for the engine.
 */
import type { Gate } from '../../gate.ts';
import type { AppWindow, Boxes, MessageBox } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import { showErrorBox } from './error-box.ts';

let lastId = 0;

/** Message boxes are drawn by the host page above all views; the file dialog and the error box are the system's own. */
export class HostBoxes implements Boxes {
  readonly #engine: Promise<Engine>;
  readonly #gate: Gate;
  /**
   * An answer that comes after its box was settled finds no entry and is dropped.
   */
  readonly #open = new Map<string, { answer: (button: number) => void; cancelId: number }>();

  /** Whatever is asked before the engine runs waits for it. */
  constructor(engine: Promise<Engine>, gate: Gate) {
    this.#engine = engine;
    this.#gate = gate;
    engine.then(
      ({ host, protocol }) => {
        host.on('boxAnswered', (id: string, button: number) => this.#open.get(id)?.answer(button));
        protocol.onClose(() => {
          for (const { answer, cancelId } of this.#open.values()) answer(cancelId);
        });
      },
      () => {}, // `ask` reports it
    );
  }

  async ask(window: AppWindow | null, { signal, ...box }: MessageBox): Promise<number> {
    const { host } = await this.#engine;
    // Looked at only after the wait for the engine: an abort or a closed window in the meantime
    // sends no further event.
    if (signal?.aborted || window?.isDestroyed) return box.cancelId;
    const id = `box-${++lastId}`;
    const { promise, resolve } = Promise.withResolvers<number>();
    const cancel = () => resolve(box.cancelId);
    // Runs its steps in reverse order however `ask` ends, so no listener, entry or closed gate
    // outlives the box.
    using undo = new DisposableStack();
    this.#open.set(id, { answer: resolve, cancelId: box.cancelId });
    undo.defer(() => this.#open.delete(id));
    if (window) undo.defer(window.on('closed', cancel));
    if (box.blocking) undo.defer(this.#gate.close());
    signal?.addEventListener('abort', cancel);
    undo.defer(() => signal?.removeEventListener('abort', cancel));

    // Without the catch, a box that could not be opened would leave `promise` pending.
    host.call('openBox', id, box).catch(cancel);
    const answer = await promise;
    host.call('closeBox', id).catch(() => {}); // it went with the window
    return answer;
  }

  error(title: string, text: string): Promise<void> {
    return showErrorBox(title, text);
  }

  /** The engine gives its file dialog a title of its own. */
  async openFile(_window: AppWindow, options: Parameters<Boxes['openFile']>[1]): Promise<string[]> {
    const { host, protocol, hostTarget } = await this.#engine;
    const extensions = options.filters?.flatMap((filter) => filter.extensions) ?? [];
    // For example, `png` and `jpg` become `.png,.jpg`.
    const accept = extensions.map((extension) => `.${extension}`).join();
    // A failed call counts as no files, and the caller gets an empty list.
    const count = await host.call<number>('chooseFiles', options.multiple ?? false, accept).catch(() => 0);
    const paths: string[] = [];
    for (let index = 0; index < count; index++) {
      // A page's script cannot read a file's path. The expression gives a handle to the file,
      // which `DOM.getFileInfo` resolves to one.
      const expression = `host.chosenFiles[${index}]`;
      const { result } = await protocol.send('Runtime.evaluate', { expression }, hostTarget.sessionId);
      paths.push((await protocol.send('DOM.getFileInfo', { objectId: result.objectId! }, hostTarget.sessionId)).path);
    }
    return paths;
  }
}
