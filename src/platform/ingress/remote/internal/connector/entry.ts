import type { Port, UtilityParent } from '../../../../../shell/types.ts';
import { Connector } from './connector.ts';
import { runSelftest } from './selftest.ts';

/** Under which the user finds the process among those of the computer. */
const TITLE = 'Zivra Remote Access';
const EXIT = { portClosed: 0, unknownStart: 64, fault: 70 };

// Main starts another. What happened may hold a secret, so nothing is written.
process.on('uncaughtException', () => process.exit(EXIT.fault));
process.on('unhandledRejection', () => process.exit(EXIT.fault));

/** The first message says what the process is for. */
export default function start(parent: UtilityParent): void {
  const stop = parent.on('message', ({ message, ports: [port] }) => {
    stop();
    const type = (message as { type?: unknown } | null)?.type;
    process.title = type === 'selftest' ? `${TITLE} selftest` : TITLE;
    if (type === 'selftest') parent.post(runSelftest());
    else if (type === 'init' && port) serve(parent, port);
    else process.exit(EXIT.unknownStart);
  });
}

function serve(parent: UtilityParent, port: Port): void {
  const connector = new Connector({ post: (message) => port.post(message), backlog: () => parent.backlog() });
  port.on('message', (message) => connector.receive(message));
  port.on('close', () => process.exit(EXIT.portClosed));
  port.start();
}
