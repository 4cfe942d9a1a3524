import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { Phone } from './phone.ts';

type Callable = (...args: never[]) => unknown;
type Method = (...args: never[]) => Promise<unknown>;

/** A phone in a process of its own. A function that one of its methods is given still runs here. */
export type RemotePhone = { [Name in keyof Phone as Phone[Name] extends Method ? Name : never]: Phone[Name] } & {
  readonly installationId: string;
  readonly publicKey: string;
  readonly process: ChildProcess;
} & AsyncDisposable;

type Packet = { id: number } & (
  | { kind: 'call'; name: string; args: unknown[] }
  | { kind: 'value'; value: unknown }
  | { kind: 'error'; error: unknown }
);

/** Lets the other end of a channel call `find(name)`, and gives the function that calls what the other end has. */
function connect(channel: ChildProcess | NodeJS.Process, find: (name: string) => Callable | undefined) {
  const handedOver = new Map<string, Callable>();
  const calls = new Map<number, PromiseWithResolvers<unknown>>();
  let lastId = 0;

  const send = (packet: Packet) => {
    if (channel.connected) channel.send!(packet, undefined, {}, () => {});
  };
  const call = async (name: string, args: unknown[]): Promise<unknown> => {
    if (!channel.connected) throw new Error('the process of the phone has ended');
    const id = ++lastId;
    const answer = Promise.withResolvers<unknown>();
    calls.set(id, answer);
    const plain = args.map((arg, index) => {
      if (typeof arg !== 'function') return arg;
      handedOver.set(`${id}.${index}`, arg as Callable);
      return { callable: `${id}.${index}` };
    });
    send({ id, kind: 'call', name, args: plain });
    return answer.promise;
  };
  const restore = (arg: unknown) => {
    const { callable } = Object(arg);
    return callable ? (...args: unknown[]) => call(callable, args) : arg;
  };

  channel.on('message', async (packet: Packet) => {
    const { id } = packet;
    if (packet.kind === 'value') calls.get(id)?.resolve(packet.value);
    else if (packet.kind === 'error') calls.get(id)?.reject(packet.error);
    if (packet.kind !== 'call') {
      calls.delete(id);
      return;
    }
    try {
      const called = (handedOver.get(packet.name) ?? find(packet.name)) as (...args: unknown[]) => unknown;
      send({ id, kind: 'value', value: await called(...packet.args.map(restore)) });
    } catch (error) {
      send({ id, kind: 'error', error });
    }
  });
  channel.on('disconnect', () => {
    for (const { reject } of calls.values()) reject(new Error('the process of the phone has ended'));
  });
  return call;
}

export async function startPhone(): Promise<RemotePhone> {
  const child = fork(import.meta.filename, { serialization: 'advanced', execArgv: [] });
  const call = connect(child, () => undefined);
  const [installationId, publicKey] = (await call('identity', [])) as [string, string];
  const own = {
    ...{ installationId, publicKey, process: child },
    async [Symbol.asyncDispose]() {
      if (child.exitCode !== null || child.signalCode !== null) return;
      const exit = once(child, 'exit');
      child.disconnect();
      await exit;
    },
  };
  return new Proxy(own, {
    get(target, name) {
      if (name in target) return Reflect.get(target, name);
      if (typeof name === 'symbol' || name === 'then') return undefined;
      return (...args: unknown[]) => call(name, args);
    },
  }) as unknown as RemotePhone;
}

if (import.meta.main) {
  const phone = new Phone();
  connect(process, (name) => {
    if (name === 'identity') return () => [phone.installationId, phone.publicKey];
    return (phone[name as keyof RemotePhone & keyof Phone] as Callable).bind(phone);
  });
  process.on('disconnect', () => process.exit());
}
