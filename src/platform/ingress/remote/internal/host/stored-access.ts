/*
 * Reads the stored binding, pins, credential and identity, and combines them into what the
 * connector and the pairing need. A failure of the database or the vault becomes null or the given
 * fallback, so callers cannot tell it from data that is absent. Database access goes through
 * `read`, which gives the fallback once `close` was called; the vault is read regardless of that.
 */
import type { Connection } from '../../../../db/index.ts';
import { toBase64Url } from '../protocol/bytes.ts';
import type { PairingQr } from '../protocol/pairing-qr.ts';
import { activePhonePins, type PhonePin } from '../sqlite/paired-phones.ts';
import { type DesktopBinding, getRemoteBinding } from '../sqlite/remote-state.ts';
import type { PairingBinding } from './pairing.ts';
import type { ConnectorConfig } from './supervisor.ts';
import type { InstallationCredential, RemoteAccessVault } from './vault.ts';

interface StoredDeps {
  environment: PairingQr['environment'];
  accessApiUrl: string | null;
  /** The open `zivra.db`. */
  db(): Connection;
  vault: RemoteAccessVault;
}

/** What is stored about this desktop and its phones. Whoever reads gets nothing rather than an error. */
export class StoredAccess {
  readonly #deps: StoredDeps;
  #isClosed = false;

  constructor(deps: StoredDeps) {
    this.#deps = deps;
  }

  /** From here on the database stays closed. */
  close(): void {
    this.#isClosed = true;
  }

  read<Value>(read: (db: Connection) => Value, fallback: Value): Value {
    if (this.#isClosed) return fallback;
    // `db()` is called inside the guarded function, so failing to get the connection is caught as
    // well. A callback that returns null or undefined also ends in the fallback, while 0, false
    // and an empty string pass.
    return orNull(() => read(this.#deps.db())) ?? fallback;
  }

  /** For what is asked again should it fail. */
  write(write: (db: Connection) => void): void {
    this.read(write, undefined);
  }

  binding(): DesktopBinding | null {
    return this.read((db) => getRemoteBinding(db, this.#deps.environment), null);
  }

  pins(): PhonePin[] {
    return this.read((db) => activePhonePins(db, this.#deps.environment), []);
  }

  credential(): InstallationCredential | null {
    return orNull(() => this.#deps.vault.loadInstallation(this.#deps.environment));
  }

  connectorConfig(): ConnectorConfig | null {
    const { environment, accessApiUrl } = this.#deps;
    const [binding, identity] = [this.binding(), this.#identity()];
    if (!binding || !identity || accessApiUrl === null) return null;
    const { accountId, desktopId } = binding;
    // Only the leading `http` is replaced, so the scheme `https` becomes `wss` and `http` becomes
    // `ws`.
    const relayUrl = accessApiUrl.replace(/^http/, 'ws');
    return { environment, accountId, desktopId, relayUrl, identityKey: toBase64Url(identity.privateKey) };
  }

  pairingBinding(): PairingBinding | null {
    const [binding, credential, identity] = [this.binding(), this.credential(), this.#identity()];
    if (!binding || !credential || !identity) return null;
    const { accountId, desktopId } = binding;
    // Carries the public key, where the connector's configuration carries the private one.
    return { accountId, desktopId, credential, desktopKey: identity.publicKey };
  }

  /** Null rather than a new key: phones know this desktop by the old one. */
  #identity() {
    const { vault, environment } = this.#deps;
    return orNull(() => (vault.hasIdentity(environment) ? vault.loadOrCreateIdentity(environment) : null));
  }
}

/**
 * Fits synchronous reads only: a promise would be returned as it is, and its rejection would not
 * be caught here.
 */
function orNull<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch {
    return null;
  }
}
