/*
 * Runs a phone in a child process and lets the caller use it as if it were in its own.
 * `startPhone` forks this very module, whose last block then makes the phone and offers its
 * methods. Both processes use the same `link` over the channel, so calls go both ways: the parent
 * calls methods, and the child calls back the functions it was given as arguments.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { Phone } from './phone.ts';

/**
 * Getters have no `value` in their descriptor and drop out here, which is why the two identity
 * fields are asked for separately.
 */
const METHODS = Object.entries(Object.getOwnPropertyDescriptors(Phone.prototype)).filter(([, { value }]) => value);

type Callable = (...args: unknown[]) => unknown;
type MethodName = {
  [Name in keyof Phone]: Phone[Name] extends (...args: never[]) => Promise<unknown> ? Name : never;
}[keyof Phone];

/** A phone in a process of its own. A function that one of its methods is given still runs here. */
export interface RemotePhone extends Pick<Phone, MethodName | 'installationId' | 'publicKey'>, AsyncDisposable {
  readonly process: ChildProcess;
}

type Packet = { id: number } & (
  | { kind: 'call'; name: string; args: unknown[] }
  | { kind: 'value'; value: unknown }
  | { kind: 'error'; error: unknown }
);

export async function startPhone(): Promise<RemotePhone> {
  // Advanced serialization keeps byte arrays as they are, where JSON would not. The empty
  // `execArgv` keeps the parent's Node flags from the child.
  const child = fork(import.meta.filename, { serialization: 'advanced', execArgv: [] });
  const call = link(child, {});
  const methods = METHODS.map(([name]) => [name, (...args: unknown[]) => call(name, args)]);
  return {
    ...(Object.fromEntries(methods) as Pick<Phone, MethodName>),
    ...((await call('identity', [])) as Pick<Phone, 'installationId' | 'publicKey'>),
    process: child,
    async [Symbol.asyncDispose]() {
      if (!child.connected) return;
      // The child exits by itself when the channel closes; waiting for that leaves no process
      // behind.
      child.disconnect();
      await once(child, 'exit');
    },
  };
}

/** Offers functions to the other end of a channel, and gives what calls those of the other end. */
function link(channel: ChildProcess | NodeJS.Process, offered: Record<string, Callable>) {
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
      // A function can't cross the channel, so a name goes instead: the callback at index 2 of
      // call 3 becomes `3.2`. It stays on offer after the call is answered, as a subscription goes
      // on using it.
      const functionName = `${id}.${index}`;
      offered[functionName] = arg as Callable;
      return { functionName };
    });
    send({ id, kind: 'call', name, args: plain });
    return answer.promise;
  };
  const restore = (arg: unknown) => {
    // `Object` lets null and undefined be taken apart as well. A plain argument must not have a
    // `functionName` of its own, or it would turn into a function.
    const { functionName } = Object(arg);
    return functionName ? (...args: unknown[]) => call(functionName, args) : arg;
  };

  channel.on('message', async (packet: Packet) => {
    // Each end counts its own calls. In a `call` the id is the other end's, in the other kinds it
    // is ours, so equal numbers don't clash.
    const { id, kind } = packet;
    if (kind === 'call') {
      try {
        send({ id, kind: 'value', value: await offered[packet.name]!(...packet.args.map(restore)) });
      } catch (error) {
        send({ id, kind: 'error', error });
      }
      return;
    }
    if (kind === 'value') calls.get(id)?.resolve(packet.value);
    else calls.get(id)?.reject(packet.error);
    calls.delete(id);
  });
  channel.on('disconnect', () => {
    // No answer can come any more, and without this the callers would wait for ever.
    for (const { reject } of calls.values()) reject(new Error('the process of the phone has ended'));
  });
  return call;
}

if (import.meta.main) {
  const phone = new Phone();
  const { installationId, publicKey } = phone;
  const methods = METHODS.map(([name, { value }]) => [name, value.bind(phone)]);
  link(process, { ...Object.fromEntries(methods), identity: () => ({ installationId, publicKey }) });
  process.on('disconnect', () => process.exit());
}
