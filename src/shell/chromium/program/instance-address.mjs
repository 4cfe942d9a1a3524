// Plain JavaScript, since the set-up script also calls it, on the machine's own Node.
import { createHash } from 'node:crypto';
import { connect } from 'node:net';
import { join } from 'node:path';

/**
 * Where the program that uses this folder answers.
 * @param {string} folder
 */
export function addressOf(folder) {
  if (process.platform !== 'win32') return join(folder, 'instance.sock');
  return `\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`;
}

/**
 * Calls the program that answers there to the front. False when there is none.
 * @param {string} address
 * @returns {Promise<boolean>}
 */
export function callInstance(address) {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.once('connect', () => resolve(true));
    socket.once('error', () => resolve(false));
    socket.resume();
  });
}
