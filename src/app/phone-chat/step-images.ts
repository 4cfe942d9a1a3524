import { once } from 'node:events';
import { join } from 'node:path';
import { MessageChannel, Worker } from 'node:worker_threads';
import { createLogger } from '../../platform/logging/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import type { EncodedImage } from './step-image-thread.ts';

const THREAD = join(import.meta.dirname, 'step-image-thread.ts');

const log = createLogger('phone-chat');

/** Makes captures small enough for a phone, in a thread of their own: loading the image library alone takes long. */
export class StepImages {
  readonly #script: string | URL;
  #thread: Worker | undefined;

  constructor(script: string | URL = THREAD) {
    this.#script = script;
  }

  /** Starts the thread, for whoever knows early that an image will come. */
  prepare(): Worker {
    this.#thread ??= this.#start();
    return this.#thread;
  }

  /** Null for what is no image, or stays too large. */
  async encode(pngBase64: string, signal: AbortSignal): Promise<EncodedImage | null> {
    const { port1: answer, port2: port } = new MessageChannel();
    this.prepare().postMessage({ png: pngBase64, port }, [port]);
    try {
      const ended = once(answer, 'close').then(() => {
        throw new Error('The step image thread ended.');
      });
      const [image] = await Promise.race([once(answer, 'message', { signal }), ended]);
      return image;
    } finally {
      answer.close();
    }
  }

  #start(): Worker {
    const thread = new Worker(this.#script);
    thread.unref(); // the program may end at any time
    thread.on('error', (error) => {
      log.warn('step image thread ended:', errorMessage(error));
      this.#thread = undefined; // the next image starts another
    });
    return thread;
  }
}
