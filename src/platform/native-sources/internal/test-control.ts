import type { AccessService } from '../../access/index.ts';
import type { TestModeRegistrar } from '../../context/index.ts';
import type { NativePermission } from './native-source.ts';
import type { NativeSources } from './native-sources.ts';

const CONNECTOR = {
  id: 'example-native',
  name: 'Example Calendar',
  description: 'Isolated native source',
  icon: 'calendar',
  group: 'data',
  multiple: true,
  actions: [{ id: 'example-native.read', label: 'Read', kind: 'read', defaultLevel: 'ask', tools: [] }],
} as const;

/** A source whose permission the test driver grants, denies, holds and revokes in place of the system. */
export class NativeSourceTestControl {
  readonly #service: NativeSources;
  readonly #access: AccessService;
  #permission: NativePermission = 'not-requested';
  #isHolding = false;
  #held: (() => void) | null = null;
  #unregister: (() => void) | null = null;

  constructor(service: NativeSources, access: AccessService, registrar: TestModeRegistrar) {
    this.#service = service;
    this.#access = access;
    registrar.handle('test:native_source', (_sender, mode) => this.#offer(mode));
    registrar.handle('test:native_complete', () => this.#complete());
    registrar.handle('test:native_revoke', () => {
      this.#permission = 'denied';
      service.refresh();
    });
  }

  reset(): void {
    this.#unregister?.();
    this.#unregister = null;
    this.#held?.();
    this.#permission = 'not-requested';
    this.#isHolding = false;
  }

  #offer(mode: unknown): void {
    if (mode !== 'granted' && mode !== 'denied' && mode !== 'wait') throw new Error('Invalid native test mode');
    this.#isHolding = mode === 'wait';
    this.#permission = mode === 'denied' ? 'denied' : 'not-requested';
    this.#unregister ??= this.#register();
    this.#service.refresh();
  }

  #register(): () => void {
    const connector = this.#access.register({ connectors: [CONNECTOR] });
    const source = this.#service.register({
      id: 'example-calendar',
      name: 'Example Calendar',
      connectorId: CONNECTOR.id,
      status: () => this.#permission,
      request: () => this.#request(),
    });
    return () => {
      source.unregister();
      connector.unregister();
    };
  }

  #request(): Promise<NativePermission> {
    const { promise, resolve } = Promise.withResolvers<NativePermission>();
    const grant = () => {
      this.#held = null;
      this.#permission = 'granted';
      resolve('granted');
    };
    if (this.#isHolding) this.#held = grant;
    else grant();
    return promise;
  }

  #complete(): void {
    if (!this.#held) throw new Error('No native permission request');
    this.#held();
  }
}
