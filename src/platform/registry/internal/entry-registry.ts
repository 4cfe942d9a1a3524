import { Listeners } from '../../../shared/listeners.ts';
import type { Entry } from './entry.ts';

const MAX_NAME = 64;
const NAME = /^[a-z][a-zA-Z0-9]*(\.[a-z][a-zA-Z0-9]*)+$/;

export interface RegistryChange {
  added: string[];
  removed: string[];
}

export interface RegistrationHandle {
  unregister(): void;
}

/** Keeps entries by name. A batch is taken whole or not at all. */
export class EntryRegistry {
  readonly #entries = new Map<string, Entry>();
  readonly #listeners = new Listeners<RegistryChange>();
  readonly #validate: ((entries: readonly Entry[]) => void) | undefined;
  #sealed = false;

  constructor(options: { validate?: (entries: readonly Entry[]) => void } = {}) {
    this.#validate = options.validate;
  }

  register(entries: readonly Entry[]): RegistrationHandle {
    this.#refuseIfSealed();
    const seen = new Set<string>();
    for (const entry of entries) {
      const reason = this.#refusal(entry, seen);
      if (reason) throw new Error(`entry ${entry.name}: ${reason}`);
      seen.add(entry.name);
    }
    this.#validate?.(entries);
    for (const entry of entries) this.#entries.set(entry.name, entry);
    this.#listeners.emit({ added: [...seen], removed: [] });

    let registered = true;
    return {
      unregister: () => {
        this.#refuseIfSealed();
        if (!registered) return;
        registered = false;
        const own = entries.filter((entry) => this.#entries.get(entry.name) === entry);
        for (const entry of own) this.#entries.delete(entry.name);
        if (own.length > 0) this.#listeners.emit({ added: [], removed: own.map((entry) => entry.name) });
      },
    };
  }

  get(name: string): Entry | undefined {
    return this.#entries.get(name);
  }

  list(): Entry[] {
    return [...this.#entries.values()];
  }

  onChange(listener: (change: RegistryChange) => void): () => void {
    return this.#listeners.listen(listener);
  }

  /** From now on nothing can be registered or unregistered. */
  seal(): void {
    this.#sealed = true;
  }

  assertRegistered(names: readonly string[]): void {
    const missing = names.filter((name) => !this.#entries.has(name));
    if (missing.length > 0) throw new Error(`entries not registered: ${missing.join(', ')}`);
  }

  #refusal(entry: Entry, seen: ReadonlySet<string>): string | null {
    if (entry.name.length > MAX_NAME || !NAME.test(entry.name)) return 'invalid name';
    if (this.#entries.has(entry.name) || seen.has(entry.name)) return 'duplicate name';
    if (!entry.owner) return 'needs an owner';
    if (entry.access && !entry.access.action) return 'needs an access action';
    if (entry.appScoped !== undefined && (entry.appScoped !== true || entry.access || entry.remote)) {
      return 'app scope cannot have an Access or remote binding';
    }
    return null;
  }

  #refuseIfSealed(): void {
    if (this.#sealed) throw new Error('registry is sealed');
  }
}
