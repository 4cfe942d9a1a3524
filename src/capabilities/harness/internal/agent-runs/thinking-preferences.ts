/*
 * Keeps one settings row per workload profile, under a fixed start followed by the profile id.
 */
import { type Connection, deleteSettingsStartingWith, settingsFor } from '../../../../platform/db/index.ts';
import { isThinkingLevel, type ThinkingLevel } from '../../../../shared/models/thinking-levels.ts';

const KEY_START = 'pi_workload_thinking:';

/** The thinking level that the user chose for each workload profile. */
export class SqliteWorkloadThinkingPreferenceRepo {
  readonly #db: Connection;

  constructor(db: Connection) {
    this.#db = db;
  }

  get(profileId: string): ThinkingLevel | undefined {
    const key = KEY_START + profileId;
    const level = settingsFor(this.#db, key).get(key);
    // Stored text that is not a known level counts as no choice.
    return isThinkingLevel(level) ? level : undefined;
  }

  set(profileId: string, level: ThinkingLevel): void {
    const key = KEY_START + profileId;
    settingsFor(this.#db, key).set(key, level);
  }

  deleteApp(appId: string): void {
    // The closing colon keeps the app 'note' from also deleting the levels of 'notes:main'.
    deleteSettingsStartingWith(this.#db, `${KEY_START}${appId}:`);
  }
}
