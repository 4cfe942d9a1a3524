import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { Emitter } from '../../emitter.ts';
import type { Power, Undo } from '../../types.ts';
import type { Engine } from '../engine/engine.ts';
import { HOST_NAME } from '../engine/host-server.ts';

type PowerEvents = { suspend: undefined; resume: undefined };

export class SystemPower implements Power {
  readonly #engine: Promise<Engine>;
  readonly #events = new Emitter<PowerEvents>();
  #isWatching = false;

  constructor(engine: Promise<Engine>) {
    this.#engine = engine;
  }

  on<Name extends keyof PowerEvents>(event: Name, listener: (value: PowerEvents[Name]) => void): Undo {
    if (!this.#isWatching && process.platform === 'linux') watchSleep((sleeps) => this.#report(sleeps));
    this.#isWatching = true;
    return this.#events.on(event, listener);
  }

  /**
   * A page that no window shows holds the engine's wake lock, for a page of the window loses its own as soon as the
   * window is minimized.
   */
  keepAwake(): Undo {
    const abort = new AbortController();
    this.#engine.then((engine) => holdWakeLock(engine, abort.signal)).catch(() => {}); // the computer may sleep then
    return () => abort.abort();
  }

  #report(sleeps: boolean): void {
    this.#events.emit(sleeps ? 'suspend' : 'resume', undefined);
  }
}

async function holdWakeLock({ protocol }: Engine, signal: AbortSignal): Promise<void> {
  const url = `http://${HOST_NAME}/ready.js`; // any address that counts as secure
  const { targetId } = await protocol.send('Target.createTarget', { url, hidden: true });
  const close = () => void protocol.send('Target.closeTarget', { targetId }).catch(() => {});
  if (signal.aborted) return close();
  signal.addEventListener('abort', close);
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  await protocol.send('Emulation.setFocusEmulationEnabled', { enabled: true }, sessionId); // only a seen page may
  const expression = `navigator.wakeLock.request('screen').then(() => true)`;
  await protocol.send('Runtime.evaluate', { expression, awaitPromise: true, userGesture: true }, sessionId);
}

/** systemd's login service tells of every sleep. Without it, or without the tool that listens, nothing is told. */
function watchSleep(report: (sleeps: boolean) => void): void {
  const listen =
    'gdbus monitor --system --dest org.freedesktop.login1 --object-path /org/freedesktop/login1 & read -r end; kill $!';
  // The shell waits for its input, which ends with this process, however that ends.
  const child = spawn('/bin/sh', ['-c', listen], { stdio: ['pipe', 'pipe', 'ignore'] });
  child.on('error', () => {});
  child.unref();
  for (const stream of [child.stdin, child.stdout]) (stream as unknown as { unref(): void }).unref();
  createInterface(child.stdout).on('line', (line) => {
    const sleeps = /\.PrepareForSleep \((true|false)/.exec(line)?.[1];
    if (sleeps) report(sleeps === 'true');
  });
}
