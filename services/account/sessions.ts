import { randomUUID } from 'node:crypto';
import type { Connection } from './database.ts';
import { hashOf, idOf, isSame, newId, newToken } from './secrets.ts';

const ACCESS_SECONDS = 3_600;
/** A session that is not renewed for so long ends. */
const IDLE_MS = 365 * 24 * 3_600_000;

export interface TokenAnswer {
  access_token: string;
  token_type: 'bearer';
  expires_in: number;
  refresh_token: string;
  user: { id: string; email: string };
}

interface Session {
  id: string;
  account_id: string;
  access_hash: Buffer;
  refresh_hash: Buffer;
  former_refresh_hash: Buffer | null;
  renewed_at: number;
}

/** The accounts and where they are signed in. */
export class Sessions {
  readonly #database: Connection;

  constructor(database: Connection) {
    this.#database = database;
  }

  /** For an address that has just been proved. Its first session makes the account. */
  start(email: string): TokenAnswer {
    this.#database.prepare('DELETE FROM sessions WHERE renewed_at <= ?').run(Date.now() - IDLE_MS);
    this.#database.prepare('INSERT INTO accounts VALUES (?, ?) ON CONFLICT DO NOTHING').run(randomUUID(), email);
    const account = this.#database.prepare<[string], { id: string }>('SELECT id FROM accounts WHERE email = ?');
    return this.#renew(newId(), account.get(email)!.id, null);
  }

  /**
   * Null for a token that opens nothing. A token can be used again until its successor was, since the answer that
   * brought the successor may be lost. One that comes later still was stolen, or its successor was: the session ends.
   */
  refresh(token: string): TokenAnswer | null {
    const session = this.#find(token);
    if (!session) return null;
    const hash = hashOf(token);
    const isKnown = [session.refresh_hash, session.former_refresh_hash].some((it) => it && isSame(it, hash));
    if (isKnown) return this.#renew(session.id, session.account_id, hash);
    this.#delete(session.id);
    return null;
  }

  /** False for a token that opens nothing. */
  end(accessToken: string): boolean {
    const session = this.#find(accessToken);
    if (!session || !isSame(session.access_hash, hashOf(accessToken))) return false;
    if (session.renewed_at <= Date.now() - ACCESS_SECONDS * 1_000) return false;
    this.#delete(session.id);
    return true;
  }

  #renew(id: string, accountId: string, usedHash: Buffer | null): TokenAnswer {
    const [access, refresh] = [newToken(id), newToken(id)];
    this.#database
      .prepare('INSERT OR REPLACE INTO sessions VALUES (?, ?, ?, ?, ?, ?)')
      .run(id, accountId, hashOf(access), hashOf(refresh), usedHash, Date.now());
    const account = this.#database.prepare<[string], TokenAnswer['user']>('SELECT * FROM accounts WHERE id = ?');
    return {
      access_token: access,
      token_type: 'bearer',
      expires_in: ACCESS_SECONDS,
      refresh_token: refresh,
      user: account.get(accountId)!,
    };
  }

  #find(token: string): Session | undefined {
    return this.#database
      .prepare<[string, number], Session>('SELECT * FROM sessions WHERE id = ? AND renewed_at > ?')
      .get(idOf(token), Date.now() - IDLE_MS);
  }

  #delete(id: string): void {
    this.#database.prepare('DELETE FROM sessions WHERE id = ?').run(id);
  }
}
