import type { Connection } from './database.ts';
import { hashOf, hashOfCode, idOf, isSame, newCode, newId, newToken } from './secrets.ts';

const MAX_GUESSES = 5;
/** Within the life of a code, and without those that ended in a session. */
const MAX_REQUESTS = { ofAddress: 6, inAll: 600 };

export interface SignIn {
  id: string;
  email: string;
  code: string;
  link: string;
}

/** The sign-ins that wait for the code or the link of their e-mail. Either works once. */
export class SignIns {
  readonly #database: Connection;
  readonly #lifeMs: number;

  constructor(database: Connection, codeMinutes: number) {
    this.#database = database;
    this.#lifeMs = codeMinutes * 60_000;
  }

  /** Null when there were too many requests. The code and the link count only once `open` was called. */
  begin(email: string, challenge: string): SignIn | null {
    this.#database.prepare('DELETE FROM sign_ins WHERE began_at <= ?').run(this.#oldest());
    const requests = this.#database
      .prepare<[string], { inAll: number; ofAddress: number }>(
        'SELECT count(*) AS inAll, count(*) FILTER (WHERE email = ?) AS ofAddress FROM sign_ins',
      )
      .get(email)!;
    if (requests.inAll >= MAX_REQUESTS.inAll || requests.ofAddress >= MAX_REQUESTS.ofAddress) return null;
    const id = newId();
    this.#database
      .prepare('INSERT INTO sign_ins (id, email, challenge, began_at) VALUES (?, ?, ?, ?)')
      .run(id, email, challenge, Date.now());
    return { id, email, code: newCode(), link: newToken(id) };
  }

  /** An address has one code at a time, or each request would bring more guesses. Its earlier links go on. */
  open({ id, email, code, link }: SignIn): void {
    this.#database.transaction(() => {
      this.#database.prepare('UPDATE sign_ins SET code_hash = NULL WHERE email = ?').run(email);
      this.#database
        .prepare('UPDATE sign_ins SET code_hash = ?, link_hash = ? WHERE id = ?')
        .run(hashOfCode(code, id), hashOf(link), id);
    })();
  }

  takeCode(email: string, code: string): boolean {
    // Counted before it is looked at. `get` would give the row also when the count could not be committed.
    const [signIn] = this.#database
      .prepare<unknown[], { id: string; code_hash: Buffer }>(
        `UPDATE sign_ins SET guesses = guesses + 1
         WHERE email = ? AND code_hash IS NOT NULL AND guesses < ? AND began_at > ? RETURNING id, code_hash`,
      )
      .all(email, MAX_GUESSES, this.#oldest());
    if (!signIn || !isSame(hashOfCode(code, signIn.id), signIn.code_hash)) return false;
    this.#close(signIn.id);
    return true;
  }

  /** The address of the sign-in, or null. Only whoever began it knows the verifier. */
  takeLink(link: string, verifier: string): string | null {
    const signIn = this.#database
      .prepare<unknown[], { id: string; email: string; challenge: string; link_hash: Buffer }>(
        'SELECT * FROM sign_ins WHERE id = ? AND link_hash IS NOT NULL AND began_at > ?',
      )
      .get(idOf(link), this.#oldest());
    if (!signIn || !isSame(hashOf(link), signIn.link_hash)) return null;
    if (!isSame(hashOf(verifier), Buffer.from(signIn.challenge, 'base64url'))) return null;
    this.#close(signIn.id);
    return signIn.email;
  }

  /** It no longer counts as a request either: whoever has signed in may do so again. */
  #close(id: string): void {
    this.#database.prepare('DELETE FROM sign_ins WHERE id = ?').run(id);
  }

  #oldest(): number {
    return Date.now() - this.#lifeMs;
  }
}
