/*
 * Stores packages in two tables, one row for each revision and one for each of its files, and
 * rebuilds them on reading. A caller asks checkCapacity first and then putSnapshot, which does not
 * look at the room itself. Nothing read is taken at its word: sizes, hashes and finally the
 * revision are worked out again, and any difference refuses the package. Writing, reading and
 * removing each run in a transaction, so they see and leave whole packages.
 */
import { canonical } from '../../../shared/canonical.ts';
import { type Connection, transaction } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { CheckedAsset, invalidPackage, MAX_ASSET_BYTES, type PackageAsset, sha256 } from './checked-asset.ts';
import { MAX_DEFINITION_BYTES } from './definition.ts';
import { MAX_ASSETS, MAX_PACKAGE_BYTES, PackageSnapshot } from './package-snapshot.ts';

/**
 * Shared by all apps, with definitions and bodies both counted.
 */
const MAX_STORE_BYTES = 268_435_456;

/**
 * hash and byteLength are what was written beside the body; read() compares them with what the
 * loaded body gives.
 */
interface AssetRow extends PackageAsset {
  hash: string;
  byteLength: number;
}

/** Keeps packages as they were, each under its app and its revision. What has changed on the disk is not given out. */
export class PackageStore {
  readonly #db: () => Connection;

  constructor(db: () => Connection) {
    this.#db = db;
  }

  /** Whether any revision of the app is kept. */
  hasIdentity(appId: string): boolean {
    return this.#db().prepare('SELECT 1 FROM app_package_revisions WHERE app_id = ?').get(appId) !== undefined;
  }

  /** Refuses a package for which there is no room. One that is kept already needs none. */
  checkCapacity({ definition, revision, byteLength }: PackageSnapshot): void {
    if (this.#has(definition.id, revision)) return;
    // octet_length counts bytes, where length would count the characters of a text. An empty table
    // sums to null, hence the coalesce. With 268435000 bytes kept, a package of 456 still fits and
    // one of 457 does not.
    const kept = this.#db()
      .prepare<[], number>(
        `SELECT (SELECT coalesce(sum(octet_length(definition_json)), 0) FROM app_package_revisions)
          + (SELECT coalesce(sum(octet_length(body)), 0) FROM app_package_assets)`,
      )
      .pluck()
      .get()!;
    if (kept + byteLength > MAX_STORE_BYTES) throw new EntryError('rate_limited', 'App storage is full.');
  }

  /** Gives the revision. The caller has checked the capacity. */
  putSnapshot(snapshot: PackageSnapshot): string {
    const { definition, revision } = snapshot;
    const db = this.#db();
    // Should one file fail to insert, the revision row goes too. Otherwise #has would report a
    // package whose files are incomplete.
    transaction(db, () => {
      if (this.#has(definition.id, revision)) {
        this.read(definition.id, revision); // refuses a damaged copy
        return;
      }
      // This is the same text whose bytes the snapshot counted, so the room taken equals its
      // byteLength.
      db.prepare('INSERT INTO app_package_revisions VALUES (?, ?, ?)').run(
        definition.id,
        revision,
        canonical(definition),
      );
      const insertAsset = db.prepare('INSERT INTO app_package_assets VALUES (?, ?, ?, ?, ?, ?, ?)');
      for (const key of snapshot.keys()) {
        const { mime, body } = snapshot.asset(key)!;
        insertAsset.run(definition.id, revision, key, mime, sha256(body), body.byteLength, body);
      }
    });
    return revision;
  }

  /** Checks everything again, as if the package were new. */
  read(appId: string, revision: string): PackageSnapshot {
    const db = this.#db();
    // The sizes and the rows must come from one state of the database, or a body could grow
    // between the check and the loading.
    return transaction(db, () => {
      const definitionJson = db
        .prepare<[string, string], unknown>(
          'SELECT definition_json FROM app_package_revisions WHERE app_id = ? AND revision = ?',
        )
        .pluck()
        .get(appId, revision);
      if (definitionJson === undefined) throw new EntryError('not_found');
      // Type and length are tested before JSON.parse, so an overlong text is not parsed.
      if (typeof definitionJson !== 'string' || Buffer.byteLength(definitionJson) > MAX_DEFINITION_BYTES) {
        throw invalidPackage();
      }
      this.#checkSizes(appId, revision);
      const assets = db
        .prepare<[string, string], AssetRow>(
          `SELECT asset_key AS key, mime, hash, byte_length AS byteLength, body FROM app_package_assets
          WHERE app_id = ? AND revision = ? ORDER BY asset_key`,
        )
        .all(appId, revision)
        .map((row) => {
          const asset = new CheckedAsset(row, 'keep');
          if (asset.body.byteLength !== row.byteLength || asset.hash !== row.hash) throw invalidPackage();
          return asset;
        });
      const snapshot = new PackageSnapshot(appId, JSON.parse(definitionJson), assets);
      // The revision covers the definition and the key, type and hash of each file. It catches
      // what the row checks cannot, such as a missing file or a row altered together with its
      // hash.
      if (snapshot.revision !== revision) throw invalidPackage();
      return snapshot;
    });
  }

  /** Deletes all revisions of the app but the one to keep. */
  remove(appId: string, keepRevision: string | null = null): void {
    const db = this.#db();
    transaction(db, () => {
      for (const table of ['app_package_assets', 'app_package_revisions']) {
        // IS NOT also compares with null. With no revision to keep, <> would yield null for each
        // row and delete nothing, while IS NOT holds for every revision.
        db.prepare(`DELETE FROM ${table} WHERE app_id = ? AND revision IS NOT ?`).run(appId, keepRevision);
      }
    });
  }

  /**
   * Looks at the revision row alone and says nothing about the files, which is why putSnapshot
   * follows it with a full read.
   */
  #has(appId: string, revision: string): boolean {
    const row = this.#db()
      .prepare('SELECT 1 FROM app_package_revisions WHERE app_id = ? AND revision = ?')
      .get(appId, revision);
    return row !== undefined;
  }

  /** Before any body is loaded. */
  #checkSizes(appId: string, revision: string): void {
    // An aggregate without GROUP BY gives one row even where no file matches, so the result is
    // present. A count of 0 passes here and is left to the later checks.
    const { count, sum, largest } = this.#db()
      .prepare<[string, string], { count: number; sum: number; largest: number }>(
        `SELECT count(*) AS count, coalesce(sum(octet_length(body)), 0) AS sum,
          coalesce(max(octet_length(body)), 0) AS largest
        FROM app_package_assets WHERE app_id = ? AND revision = ?`,
      )
      .get(appId, revision)!;
    if (count > MAX_ASSETS || sum > MAX_PACKAGE_BYTES || largest > MAX_ASSET_BYTES) throw invalidPackage();
  }
}
