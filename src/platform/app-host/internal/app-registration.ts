import type { RegistrationHandle } from '../../registry/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AppServiceHandle } from './contract.ts';
import type { PackageSnapshot } from './package-snapshot.ts';

/** An app in the services that run it. Whatever they gave for it is kept until all of them have stopped its work. */
export class AppRegistration {
  readonly snapshot: PackageSnapshot;
  readonly #services: AppServiceHandle[] = [];
  readonly #admissions: RegistrationHandle[] = [];
  readonly #revoke: () => void;
  #end: Promise<void> | undefined;

  /** `revoke` has every call of the app refused at once. */
  constructor(snapshot: PackageSnapshot, revoke: () => void) {
    this.snapshot = snapshot;
    this.#revoke = revoke;
  }

  addService(handle: AppServiceHandle): void {
    this.#services.push(handle);
  }

  /** What access control registered for the app. It goes last. */
  addAdmission(handle: RegistrationHandle): void {
    this.#admissions.push(handle);
  }

  /** Ends the app once. After a failure the next call stops its work again. */
  end(): Promise<void> {
    this.#end ??= this.#stop().catch((error) => {
      this.#end = undefined;
      throw error;
    });
    return this.#end;
  }

  async #stop(): Promise<void> {
    this.#revoke();
    const stops = await Promise.allSettled(this.#services.map(async (handle) => handle.stop()));
    if (stops.some(({ status }) => status === 'rejected')) throw new EntryError('unavailable', 'App cleanup failed.');
    for (const handle of this.#services.toReversed()) handle.unregister();
    for (const handle of this.#admissions) handle.unregister();
  }
}
