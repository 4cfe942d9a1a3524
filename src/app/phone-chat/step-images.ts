import { once } from 'node:events';
import { join } from 'node:path';
import { MessageChannel, Worker } from 'node:worker_threads';
import type { EncodedImage } from './step-image-thread.ts';

const THREAD = join(import.meta.dirname, 'step-image-thread.ts');

/** Makes captures small enough for a phone, in a thread of their own: loading the image library alone takes long. */
export class StepImages {
  #thread: Worker | undefined;

  /** Null for what is no image, or stays too large. */
  async encode(pngBase64: string, signal: AbortSignal): Promise<EncodedImage | null> {
    this.#thread ??= this.#start();
    const { port1: answer, port2: port } = new MessageChannel();
    this.#thread.postMessage({ png: pngBase64, port }, [port]);
    try {
      const [image] = await once(answer, 'message', { signal });
      return image;
    } finally {
      answer.close();
    }
  }

  #start(): Worker {
    const thread = new Worker(THREAD);
    thread.unref(); // the program may end at any time
    thread.on('error', () => {
      this.#thread = undefined; // the next image starts another
    });
    return thread;
  }
}
