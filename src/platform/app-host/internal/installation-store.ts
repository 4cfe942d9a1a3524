import type { LoadedApp } from '../../../shared/sdk/index.ts';
import type { Connection } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';

const MAX_INSTALLATIONS = 256;

/** What is saved of an installed app. Whether it runs is known only while the program does. */
export interface Installation extends Pick<LoadedApp, 'revision' | 'name' | 'source' | 'desiredState'> {
  appId: string;
}

const COLUMNS = 'app_id AS appId, revision, name, source, desired_state AS desiredState';

/** The installed apps, at which revision, and whether the user wants them to run. */
export class InstallationStore {
  readonly #db: Connection;

  constructor(db: Connection) {
    this.#db = db;
  }

  get(appId: string): Installation | undefined {
    return this.#db
      .prepare<[string], Installation>(`SELECT ${COLUMNS} FROM app_installations WHERE app_id = ?`)
      .get(appId);
  }

  /** Those of the program first, then in the order in which they came. */
  list(): Installation[] {
    return this.#db
      .prepare<[], Installation>(
        `SELECT ${COLUMNS} FROM app_installations
        ORDER BY CASE source WHEN 'bundled' THEN 0 WHEN 'development' THEN 1 ELSE 2 END, created_at, app_id`,
      )
      .all();
  }

  /**
   * A new app is enabled. One that exists keeps its source and what the user wants of it. Where nothing changes nothing
   * is written: the program's own apps are saved at every start, also on a full disk.
   */
  save({ appId, revision, name, source }: Omit<Installation, 'desiredState'>): void {
    if (!this.get(appId) && this.#count() >= MAX_INSTALLATIONS) {
      throw new EntryError('rate_limited', 'Too many saved app identities.');
    }
    this.#db
      .prepare(
        `INSERT INTO app_installations VALUES (@appId, @revision, @name, @source, 'enabled', @now, @now)
        ON CONFLICT (app_id) DO UPDATE SET revision = @revision, name = @name, updated_at = @now
        WHERE revision <> @revision OR name <> @name`,
      )
      .run({ appId, revision, name, source, now: Date.now() });
  }

  state(appId: string, desiredState: Installation['desiredState']): void {
    this.#db
      .prepare('UPDATE app_installations SET desired_state = ?, updated_at = ? WHERE app_id = ?')
      .run(desiredState, Date.now(), appId);
  }

  delete(appId: string): void {
    this.#db.prepare('DELETE FROM app_installations WHERE app_id = ?').run(appId);
  }

  #count(): number {
    return this.#db.prepare<[], number>('SELECT count(*) FROM app_installations').pluck().get()!;
  }
}
