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

/** The link that signs the owner in for phones, in place of an e-mail as well. */
export async function signInLink(app: App): Promise<string> {
  for (;;) {
    const link = /To turn on remote access, open (\S+)/.exec(app.output)?.[1];
    if (link) return link;
    await sleep(10);
  }
}
