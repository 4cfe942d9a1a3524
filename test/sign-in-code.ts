import { setTimeout as sleep } from 'node:timers/promises';
import type { App } from './driver/index.ts';

/** The code that the program tells its user in place of an e-mail: the last one, once it has told so many. */
export async function signInCode(app: App, count = 1): Promise<string> {
  for (;;) {
    const codes = [...app.output.matchAll(/Your Zivra code is (\d{6})/g)];
    if (codes.length >= count) return codes.at(-1)![1]!;
    await sleep(10);
  }
}
