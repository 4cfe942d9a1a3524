/*
 * Exposes a remote access service to callers as a list of registry entries. One entry streams the
 * status: it hands out the current value and then passes on what the hub reports. The others run a
 * single service command through a shared wrapper that replies with an empty object or a uniform
 * error. Results of commands therefore reach the caller through the status stream, not through the
 * reply.
 */
import { remoteAccessContracts } from '../../../../../shared/platform-contracts/remote-access.ts';
import { tellIfDiskIsFull } from '../../../../db/index.ts';
import { type Entry, EntryError, entryFactory } from '../../../../registry/index.ts';
import type { RemoteAccessService } from './remote-access-service.ts';
import type { StatusHub } from './status.ts';

type Commands = Pick<
  RemoteAccessService,
  | 'status'
  | 'signIn'
  | 'cancelSignIn'
  | 'turnOn'
  | 'turnOff'
  | 'forget'
  | 'startPairing'
  | 'cancelPairing'
  | 'removePhone'
  | 'retry'
>;

const entry = entryFactory(remoteAccessContracts, { owner: 'ingress-remote' });

/** Remote access as the desktop's own interface steers it. Of a failure it hears no more than that. */
export function remotePlatformEntries(service: Commands, hub: StatusHub): Entry[] {
  // A thrown error and a rejected promise both end in the catch, because `run` is awaited. Sign-in
  // escapes this: its `void` yields undefined, so the reply goes out at once.
  const command = <Args>(run: (args: Args) => unknown) => ({
    async run(args: Args) {
      try {
        await run(args);
      } catch (error) {
        // This has to see the original error, since the EntryError thrown next carries nothing of
        // it.
        tellIfDiskIsFull(error);
        throw new EntryError('unavailable');
      }
      return {};
    },
  });
  return [
    entry('remote.status', {
      open: (_args, _caller, emit) => ({ initial: service.status(), close: hub.listen(emit) }),
    }),
    // The sign-in waits for minutes; the status tells how it goes.
    entry(
      'remote.signIn',
      command(({ email }: { email: string }) => void service.signIn(email)),
    ),
    entry(
      'remote.cancelSignIn',
      command(() => service.cancelSignIn()),
    ),
    entry(
      'remote.turnOn',
      command(() => service.turnOn()),
    ),
    entry(
      'remote.turnOff',
      command(() => service.turnOff()),
    ),
    entry(
      'remote.forget',
      command(() => service.forget()),
    ),
    entry(
      'remote.startPairing',
      command(() => service.startPairing()),
    ),
    entry(
      'remote.cancelPairing',
      command(() => service.cancelPairing()),
    ),
    entry(
      'remote.removePhone',
      command(({ id }: { id: string }) => service.removePhone(id)),
    ),
    entry(
      'remote.retry',
      command(() => service.retry()),
    ),
  ];
}
