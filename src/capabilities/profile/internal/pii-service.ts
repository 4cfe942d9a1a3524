import type { Connection } from '../../../platform/db/index.ts';
import { PiiMap } from './pii-map.ts';
import { numberEntries } from './pii-store.ts';
import { getProfile, getProfileVersion } from './profile-repo.ts';

/** Hides the values of the current profile. Without a profile every text stays as it is. */
export class PiiService {
  readonly #db: Connection;
  #cached: { key: string; map: PiiMap } | undefined;

  constructor(db: Connection) {
    this.#db = db;
  }

  redact(text: string): string {
    return this.getMap()?.redact(text) ?? text;
  }

  restore(text: string): string {
    return this.getMap()?.restore(text) ?? text;
  }

  getMap(): PiiMap | undefined {
    if (!this.#db.open) return this.#cached?.map; // what fails during the shutdown is told without values, too
    const version = getProfileVersion(this.#db);
    if (!version) return undefined;
    const key = `${version.id}:${version.updatedAt}`;
    if (this.#cached?.key !== key) {
      const profile = getProfile(this.#db);
      if (!profile) return undefined;
      const map = new PiiMap();
      map.buildFromFields(profile.fields, numberEntries(this.#db, profile.id, profile.fields));
      map.save(this.#db, profile.id);
      this.#cached = { key, map };
    }
    return this.#cached.map;
  }
}
