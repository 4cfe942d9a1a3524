import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { promisify } from 'node:util';

/** A screen that nobody sees, with as much of a window manager as tests need. */
export interface TestDisplay {
  /** For `DISPLAY`. */
  readonly name: string;
  /** Moves, presses and types as the user does: `input('mousemove', 10, 20, 'click', 1, 'key', 'ctrl+f')`. */
  input(...steps: (string | number)[]): Promise<string>;
  /** As the close button of every window does. */
  closeWindows(): Promise<void>;
  /** As its minimize button does. */
  minimizeWindows(): Promise<void>;
  end(): void;
}

export async function openTestDisplay(): Promise<TestDisplay> {
  const options = ['-displayfd', '1', '-screen', '0', '1400x900x24', '-nolisten', 'tcp', '-noreset'];
  const screen = spawn('Xvfb', options, { stdio: ['ignore', 'pipe', 'ignore'] });
  const number = Number(String((await once(screen.stdout, 'data'))[0]));
  // A test that failed before it could end the screen must not wait for it.
  screen.unref();
  (screen.stdout as Socket).unref();
  process.once('exit', () => screen.kill());
  return {
    name: `:${number}`,
    async input(...steps) {
      const env = { ...process.env, DISPLAY: `:${number}` };
      return (await promisify(execFile)('xdotool', steps.map(String), { env })).stdout.trim();
    },
    async closeWindows() {
      await manage(number, ['WM_PROTOCOLS', 'WM_DELETE_WINDOW'], (window, [protocols, deletion]) => {
        const message = [(32 << 8) | 33, window, protocols, deletion, 0, 0, 0, 0];
        return words((11 << 16) | 25, window, 0, ...message);
      });
    },
    async minimizeWindows() {
      await manage(number, ['_NET_WM_STATE', '_NET_WM_STATE_HIDDEN'], (window, [state, hidden]) => {
        return words((7 << 16) | 18, window, state, 4, 32, 1, hidden);
      });
    },
    end: () => screen.kill(),
  };
}

type Atoms = [number, number];

/**
 * Speaks the little of the X protocol that sends each window a request. Nothing is read after the first one: a window may
 * have gone, and its error would be taken for the next answer.
 */
async function manage(
  display: number,
  names: [string, string],
  request: (window: number, atoms: Atoms) => Buffer,
): Promise<void> {
  const socket = connect(`/tmp/.X11-unix/X${display}`);
  const hello = await ask(
    socket,
    Buffer.from([0x6c, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 0]),
    (it) => 8 + it.readUInt16LE(6) * 4,
  );
  const vendorLength = (hello.readUInt16LE(24) + 3) & ~3;
  const root = hello.readUInt32LE(40 + vendorLength + hello.readUInt8(29) * 8);
  const atoms: Atoms = [await atom(socket, names[0]), await atom(socket, names[1])];
  const tree = await ask(socket, words((2 << 16) | 15, root));
  for (let index = 0; index < tree.readUInt16LE(16); index++) {
    socket.write(request(tree.readUInt32LE(32 + index * 4), atoms));
  }
  socket.end();
}

async function atom(socket: Socket, name: string): Promise<number> {
  const text = Buffer.alloc((name.length + 3) & ~3);
  text.write(name);
  const request = Buffer.concat([words(((2 + text.length / 4) << 16) | 16, name.length), text]);
  return (await ask(socket, request)).readUInt32LE(8);
}

/** An answer tells its length at its begin. */
async function ask(
  socket: Socket,
  request: Buffer,
  lengthOf = (it: Buffer) => 32 + it.readUInt32LE(4) * 4,
): Promise<Buffer> {
  socket.write(request);
  let answer = Buffer.alloc(0);
  while (answer.length < 8 || answer.length < lengthOf(answer)) {
    answer = Buffer.concat([answer, (await once(socket, 'data'))[0]]);
  }
  return answer;
}

function words(...values: number[]): Buffer {
  return Buffer.from(Uint32Array.from(values).buffer);
}
