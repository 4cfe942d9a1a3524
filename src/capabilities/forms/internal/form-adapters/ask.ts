import type { MessagePort } from 'node:worker_threads';
import { errorMessage } from '../../../../shared/error-message.ts';

// biome-ignore lint/suspicious/noExplicitAny: each question has arguments of its own
type Answers = { [question: string]: (...args: any[]) => Promise<unknown> };

/** Lets another thread ask. It takes over the bytes of an answer: a copy of many megabytes would hold up this one. */
export function answerOver(port: MessagePort, answers: Answers): void {
  port.on('message', async ({ id, question, args }: { id: number; question: string; args: unknown[] }) => {
    try {
      const answer = await answers[question]!(...args);
      port.postMessage({ id, answer }, buffersIn(answer));
    } catch (error) {
      port.postMessage({ id, failure: errorMessage(error) });
    }
  });
}

function buffersIn(answer: unknown): ArrayBuffer[] {
  const parts = [answer].flat(2).filter((part) => part instanceof Uint8Array);
  return parts.map(({ buffer }) => buffer as ArrayBuffer);
}

/** Asks whoever answers at the other end. What is asked after that has closed the port is never answered. */
export function askOver(port: MessagePort): Answers {
  const open = new Map<number, PromiseWithResolvers<unknown>>();
  let questions = 0;
  port.on('message', ({ id, answer, failure }: { id: number; answer?: unknown; failure?: string }) => {
    if (failure === undefined) open.get(id)?.resolve(answer);
    else open.get(id)?.reject(new Error(failure));
    open.delete(id);
  });
  port.on('close', () => {
    for (const { reject } of open.values()) reject(new Error('Nobody waits for the answer any more.'));
  });
  const ask = (question: string, args: unknown[]) => {
    const id = ++questions;
    const answer = Promise.withResolvers<unknown>();
    open.set(id, answer);
    port.postMessage({ id, question, args });
    return answer.promise;
  };
  return new Proxy({} as Answers, {
    get: (_target, question) => (question === 'then' ? undefined : (...args: unknown[]) => ask(String(question), args)),
  });
}
