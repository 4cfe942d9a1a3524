import { Listeners } from '../../../shared/listeners.ts';
import type { NativeSourcesState } from '../../../shared/platform-contracts/native-sources.ts';
import type { AccessService, UserConnectionHandle } from '../../access/index.ts';
import type { ScopedSettings } from '../../db/index.ts';
import { EntryError, type Invocation } from '../../registry/index.ts';
import { NativeReads } from './native-reads.ts';
import { type NativePermission, type NativeSource, PERMISSIONS } from './native-source.ts';
import { MAX_SOURCES, readDeviceId, readEnabled, SOURCE_ID, storeEnabled } from './stored-choices.ts';

const MAX_OPERATIONS = 32;
const MAX_NAME = 120;

interface NativeSourceRecord {
  readonly source: NativeSource;
  permission: NativePermission;
  /** Rises with every change of the permission, so that a read notices one that came and went. */
  permissionRevision: number;
  /** Rises when the work that runs for the source is not wanted any more. */
  generation: number;
  pending: boolean;
  error: string | null;
  handle: UserConnectionHandle | null;
}

export interface NativeReadRequest {
  sourceId: string;
  operation: string;
  input: unknown;
  invocation: Invocation | undefined;
}

/**
 * The data sources of this computer's operating system. One is a resource that apps can be given while two agree: the
 * user, who connects it, and the system, which grants its permission.
 */
export class NativeSources {
  readonly #settings: ScopedSettings;
  readonly #access: AccessService;
  readonly #deviceId: string;
  readonly #records = new Map<string, NativeSourceRecord>();
  readonly #listeners = new Listeners();
  readonly #reads: NativeReads;
  #enabled: Set<string>;
  #isRequesting = false;
  #isClosed = false;

  constructor(settings: ScopedSettings, access: AccessService, readLimitMs?: number) {
    this.#settings = settings;
    this.#access = access;
    this.#deviceId = readDeviceId(settings);
    this.#enabled = readEnabled(settings);
    this.#reads = new NativeReads((listener) => this.onChange(listener), readLimitMs);
  }

  register(source: NativeSource): { unregister(): void } {
    this.#requireOpen();
    this.#check(source);
    const record: NativeSourceRecord = {
      source: { ...source, operations: { ...source.operations } },
      permission: 'unavailable',
      permissionRevision: 0,
      generation: 0,
      pending: false,
      error: null,
      handle: null,
    };
    const { id } = source;
    this.#records.set(id, record);
    this.refresh();
    return {
      unregister: () => {
        if (this.#records.get(id) !== record) return;
        this.#withdraw(record);
        this.#records.delete(id);
        this.#listeners.emit();
      },
    };
  }

  state(): NativeSourcesState {
    this.#requireOpen();
    return {
      device: { id: this.#deviceId, name: 'This Mac or PC', kind: 'desktop' },
      sources: Array.from(this.#records.values(), ({ source, permission, pending, error, handle }) => ({
        id: source.id,
        name: source.name,
        connectorId: source.connectorId,
        permission,
        enabled: this.#enabled.has(source.id),
        connected: handle !== null,
        pending,
        error,
      })),
    };
  }

  /** A listener that fails hears no more, so that it stops neither the others nor the look at the permissions. */
  onChange(listener: () => void): () => void {
    this.#requireOpen();
    const stop = this.#listeners.listen(() => {
      try {
        listener();
      } catch {
        stop();
      }
    });
    return stop;
  }

  async read({ sourceId, operation, input, invocation }: NativeReadRequest): Promise<unknown> {
    this.#requireOpen();
    this.refresh();
    const record = this.#records.get(sourceId);
    const operations = record?.source.operations ?? {};
    const known = Object.hasOwn(operations, operation) ? operations[operation] : undefined;
    const resource = invocation?.resource;
    const isAdmitted =
      record?.handle &&
      known &&
      resource &&
      !invocation.signal.aborted &&
      invocation.isLive() &&
      known.action === resource.action &&
      this.#isOwn(resource.connectionId, record.source);
    if (!isAdmitted) throw new EntryError('unauthorized');
    const { generation, permissionRevision, handle } = record;
    return this.#reads.read(
      {
        operation: known,
        isCurrent: () =>
          this.#isCurrent(record, generation) &&
          record.permissionRevision === permissionRevision &&
          record.handle === handle &&
          this.#isAvailable(record),
        recheck: () => this.refresh(),
      },
      input,
      invocation,
    );
  }

  /** Returns at once, also when the system has to ask the user first. */
  connect(id: string): void {
    const record = this.#record(id);
    if (this.#isRequesting) throw new EntryError('unavailable', 'System permission is still pending.');
    this.refresh();
    const { permission } = record;
    if (permission === 'granted') {
      this.#enable(id);
      record.error = null;
      this.refresh();
    } else if (permission === 'not-requested' || permission === 'write-only') {
      record.error = null;
      record.pending = true;
      record.generation += 1;
      this.#isRequesting = true;
      this.#listeners.emit();
      void this.#request(record, record.generation);
    } else {
      throw new EntryError('unavailable', 'Allow access in system settings, then connect.');
    }
  }

  disconnect(id: string): void {
    const record = this.#record(id);
    const enabled = new Set(this.#enabled);
    enabled.delete(id);
    this.#save(enabled);
    record.generation += 1;
    record.error = null;
    this.refresh();
    this.#listeners.emit();
  }

  /** Looks at every permission, and gives and takes the resources accordingly. */
  refresh(): void {
    if (this.#isClosed) return;
    let hasChanged = false;
    for (const record of this.#records.values()) hasChanged = this.#reconcile(record) || hasChanged;
    if (hasChanged) this.#listeners.emit();
  }

  /** Of a test: nothing is connected any more. */
  reset(): void {
    this.#requireOpen();
    this.#save(new Set());
    for (const record of this.#records.values()) {
      record.generation += 1;
      record.error = null;
    }
    this.refresh();
    this.#listeners.emit();
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.#reads.close();
    for (const record of this.#records.values()) this.#withdraw(record);
    this.#listeners.clear();
  }

  #check({ id, name, connectorId, status, request, operations = {} }: NativeSource): void {
    const others = [...this.#records.values()].map(({ source }) => source);
    const isSound =
      SOURCE_ID.test(id) &&
      SOURCE_ID.test(connectorId) &&
      name.trim() !== '' &&
      name.length <= MAX_NAME &&
      !name.includes('\0') &&
      typeof status === 'function' &&
      typeof request === 'function' &&
      others.length < MAX_SOURCES &&
      !others.some((it) => it.id === id || it.connectorId === connectorId) &&
      this.#access.state().connectors.some((connector) => connector.id === connectorId);
    if (!isSound) throw new Error('Invalid native source registration');
    const entries = Object.entries(operations);
    if (entries.length > MAX_OPERATIONS) throw new Error('Too many native operations');
    for (const [name, { action, run }] of entries) {
      const known = this.#access.action(action);
      const isRead = known?.connector.id === connectorId && known.action.kind === 'read';
      if (!SOURCE_ID.test(name) || typeof run !== 'function' || !isRead) {
        throw new Error('Invalid native read operation');
      }
    }
  }

  #reconcile(record: NativeSourceRecord): boolean {
    const permission = permissionOf(record.source);
    let hasChanged = false;
    if (permission !== record.permission) {
      record.permission = permission;
      record.permissionRevision += 1;
      hasChanged = true;
    }
    const isAvailable = this.#isAvailable(record);
    if (isAvailable === (record.handle !== null)) return hasChanged;
    if (isAvailable) this.#offer(record);
    else this.#retain(record);
    return true;
  }

  #offer(record: NativeSourceRecord): void {
    const { id, name, connectorId } = record.source;
    try {
      record.handle = this.#access.registerUserConnection({
        id: `${connectorId}:${this.#deviceId}`,
        connectorId,
        name: `${name} · This device`,
        owner: 'user',
        ref: this.#ref(id),
        isDefault: this.#access.connections(connectorId).length === 0,
      });
      record.error = null;
    } catch {
      record.permission = 'unavailable'; // the next look finds a change, and tries again
      record.error = 'Native resource could not be registered.';
    }
  }

  /** The levels that apps have stay for when the source comes back. */
  #retain(record: NativeSourceRecord): void {
    record.handle?.unregister({ retain: true });
    record.handle = null;
  }

  #withdraw(record: NativeSourceRecord): void {
    record.generation += 1;
    this.#retain(record);
  }

  async #request(record: NativeSourceRecord, generation: number): Promise<void> {
    const { source } = record;
    try {
      await source.request();
      if (this.#isCurrent(record, generation)) {
        if (source.status() === 'granted') this.#enable(source.id);
        else record.error = 'System access was not granted.';
      }
    } catch {
      if (this.#isCurrent(record, generation)) record.error = 'System access could not be connected.';
    }
    this.#isRequesting = false;
    record.pending = false;
    this.refresh();
    this.#listeners.emit();
  }

  #isAvailable({ source, permission }: NativeSourceRecord): boolean {
    return this.#enabled.has(source.id) && permission === 'granted';
  }

  #isCurrent(record: NativeSourceRecord, generation: number): boolean {
    return !this.#isClosed && record.generation === generation && this.#records.get(record.source.id) === record;
  }

  #isOwn(connectionId: string, { id, connectorId }: NativeSource): boolean {
    if (connectionId !== `${connectorId}:${this.#deviceId}`) return false;
    const connection = this.#access.connections(connectorId).find((it) => it.id === connectionId);
    return connection?.owner === 'user' && connection.ref === this.#ref(id);
  }

  #ref(id: string): string {
    return `native:${this.#deviceId}:${id}`;
  }

  #enable(id: string): void {
    this.#save(new Set(this.#enabled).add(id));
  }

  #save(enabled: Set<string>): void {
    if (enabled.size > MAX_SOURCES) throw new EntryError('unavailable');
    storeEnabled(this.#settings, enabled);
    this.#enabled = enabled;
  }

  #record(id: string): NativeSourceRecord {
    this.#requireOpen();
    const record = this.#records.get(id);
    if (!record) throw new EntryError('not_found');
    return record;
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new EntryError('unavailable');
  }
}

function permissionOf(source: NativeSource): NativePermission {
  try {
    const permission = source.status();
    return PERMISSIONS.includes(permission) ? permission : 'unavailable';
  } catch {
    return 'unavailable';
  }
}
