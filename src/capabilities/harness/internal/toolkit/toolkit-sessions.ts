import { dirname } from 'node:path';
import type { Context, Session } from '@earendil-works/pi-agent-core';
import type { SqliteSessionRepo } from '@earendil-works/pi-session-backend-sqlite-node';
import type { PiSessionId } from '../ids.ts';
import { loadToolkit } from './toolkit.ts';
import type { ZivraSqliteFactory } from './toolkit-database.ts';

interface StoreOptions {
  databasePath: string;
  sqlite: ZivraSqliteFactory;
}

interface Toolkit {
  repo: SqliteSessionRepo;
  context: Context;
}

type Metadata = Awaited<ReturnType<SqliteSessionRepo['list']>>[number];

/** The agent toolkit's own sessions. It reserves the id of an open session, so all that are open are held here. */
export class PiSqliteSessionStore {
  readonly #options: StoreOptions;
  readonly #openSessions = new Map<PiSessionId, Session>();
  #toolkit: Promise<Toolkit> | null = null;

  constructor(options: StoreOptions) {
    this.#options = options;
  }

  async create(id: PiSessionId): Promise<Session> {
    const { repo, context } = await this.#load();
    return this.#hold(id, await repo.create({ id }, context));
  }

  /** Creates the session if it is missing: a first run that ended before it had one must not spoil the later ones. */
  async open(id: PiSessionId): Promise<Session> {
    const held = this.#openSessions.get(id);
    if (held) return held;
    const { repo, context } = await this.#load();
    const metadata = await this.#find(id);
    return metadata ? this.#hold(id, await repo.open(metadata, context)) : this.create(id);
  }

  async release(id: PiSessionId): Promise<void> {
    const session = this.#openSessions.get(id);
    if (!session) return;
    this.#openSessions.delete(id);
    const { context } = await this.#load();
    await session.close(context);
  }

  async delete(id: PiSessionId): Promise<void> {
    const metadata = await this.#find(id);
    if (!metadata) throw new Error(`Unknown Pi session '${id}'`);
    await this.#delete(metadata);
  }

  async deleteAll(): Promise<void> {
    const { repo, context } = await this.#load();
    for (const metadata of await repo.list(undefined, context)) await this.#delete(metadata);
  }

  async close(): Promise<void> {
    if (!this.#toolkit) return;
    const { repo, context } = await this.#toolkit;
    this.#openSessions.clear();
    await repo.close(context); // with every session that is still open
  }

  /** Loaded at the first use, since it takes longer than the rest of a start. */
  #load(): Promise<Toolkit> {
    this.#toolkit ??= openRepo(this.#options);
    return this.#toolkit;
  }

  #hold(id: PiSessionId, session: Session): Session {
    this.#openSessions.set(id, session);
    return session;
  }

  async #find(id: PiSessionId): Promise<Metadata | undefined> {
    const { repo, context } = await this.#load();
    return (await repo.list(undefined, context)).find((metadata) => metadata.id === id);
  }

  async #delete(metadata: Metadata): Promise<void> {
    const { repo, context } = await this.#load();
    await this.release(metadata.id);
    await repo.delete(metadata, context);
  }
}

async function openRepo({ databasePath, sqlite }: StoreOptions): Promise<Toolkit> {
  const { BACKGROUND_CONTEXT } = await loadToolkit();
  const { SqliteSessionRepo } = await import('@earendil-works/pi-session-backend-sqlite-node');
  const repo = new SqliteSessionRepo({ directory: dirname(databasePath), databasePath, databaseFactory: sqlite });
  return { repo, context: BACKGROUND_CONTEXT };
}
