import { rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import type { HostPage, Protocol } from '../contract.ts';
import { whilePainting } from './painting.ts';

/**
 * Lets a test driver speak with the engine beside the program, through a socket that only this user may open.
 * Nothing but an argument on the command line asks for it. Messages look as on the engine's own pipe.
 */
export function openDoor(engine: { protocol: Protocol; host: HostPage }, path: string): void {
  rmSync(path, { force: true }); // left behind by a crash
  const mask = process.umask(0o077);
  createServer((socket) => serve(engine, socket))
    .listen(path)
    .unref(); // it ends with the engine
  process.umask(mask);
  process.once('exit', () => rmSync(path, { force: true }));
}

function serve({ protocol, host }: { protocol: Protocol; host: HostPage }, socket: Socket): void {
  const sessions = new Set<string>();
  const answer = (message: object) => void (socket.writable && socket.write(`${JSON.stringify(message)}\0`));

  async function handle(text: string): Promise<void> {
    const { id, method, params, sessionId } = JSON.parse(text);
    try {
      const send = () => protocol.relay(method, params, sessionId);
      const result = await (method === 'Page.captureScreenshot' ? whilePainting(host, send) : send());
      if (method === 'Target.attachToTarget') join(result.sessionId as string);
      answer({ id, result });
    } catch (error) {
      answer({ id, error: { message: (error as Error).message } });
    }
  }

  function join(sessionId: string): void {
    sessions.add(sessionId);
    protocol.listen(sessionId, ({ method, params }) => answer({ method, params, sessionId }));
  }

  let rest = '';
  socket.setEncoding('utf8').on('data', (data: string) => {
    const messages = (rest + data).split('\0');
    rest = messages.pop() ?? '';
    for (const message of messages) void handle(message);
  });
  socket.on('error', () => {}); // the driver may go at any time
  socket.on('close', () => {
    for (const sessionId of sessions) protocol.send('Target.detachFromTarget', { sessionId }).catch(() => {});
  });
}
