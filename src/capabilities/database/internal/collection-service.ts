import { setImmediate } from 'node:timers/promises';
import type { AccessService } from '../../../platform/access/index.ts';
import { matchesRecordSchema } from '../../../platform/app-host/index.ts';
import { type Connection, keptStatement, quotedName, transaction } from '../../../platform/db/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import { errorMessage } from '../../../shared/error-message.ts';
import { parseList } from '../../../shared/parse-list.ts';
import type { AppDefinition, CapEntries, RecordOutcome } from '../../../shared/sdk/index.ts';
import { type CollectionRecord, CollectionTable, tablePrefix } from './collection-table.ts';
import { recordDigest } from './record-digest.ts';

const MAX_BODY_BYTES = 65_536;
const MAX_RECORDS = 10_000;
const MAX_RECEIPTS = 100_000;
/** Fewer than an app may have, so that it never gets there. */
const KEPT_RECEIPTS = 90_000;
const MAX_LIST = 100;
const MAX_FIND = 50;
const MAX_QUERY_LENGTH = 200;
const DEFAULT_LIMIT = 20;

const log = createLogger('database');

type PutInput = CapEntries['database.put']['args'];
type DeleteInput = CapEntries['database.delete']['args'];

/** The revision counts on across deletions, since this row outlives its record. */
interface LedgerRow {
  revision: number;
  createdAt: number;
}

/** The records that apps keep in their collections. Every change is stored with its receipt, so a retry acts once. */
export class CollectionService {
  readonly #db: () => Connection;
  readonly #access: Pick<AccessService, 'available' | 'check'>;
  readonly #tables = new Map<string, CollectionTable>();

  constructor(db: () => Connection, access: Pick<AccessService, 'available' | 'check'>) {
    this.#db = db;
    this.#access = access;
  }

  validate(definition: AppDefinition): void {
    for (const table of this.#tablesOf(definition)) table.validate();
  }

  /** Collections never hold up a change of their app. */
  busy(_appId: string): boolean {
    return false;
  }

  register(definition: AppDefinition): { stop(): Promise<void>; unregister(): void } {
    const tables = this.#tablesOf(definition);
    this.#install(tables);
    dropOldReceipts(this.#db(), definition.id, receiptCount(this.#db(), definition.id));
    dropReceiptBodies(this.#db(), definition.id).catch((error) => {
      log.warn('Old receipts not shortened:', errorMessage(error));
    });
    for (const table of tables) this.#tables.set(table.connection, table);
    return {
      async stop() {},
      unregister: () => {
        for (const table of tables) this.#tables.delete(table.connection);
      },
    };
  }

  /** Enters the registered collections anew, for apps that run on while the file is emptied. */
  restore(): void {
    this.#install([...this.#tables.values()]);
  }

  purgeApp(appId: string): void {
    const db = this.#db();
    const names = db
      .prepare<[string], string>("SELECT name FROM sqlite_master WHERE type = 'table' AND instr(name, ?) = 1")
      .pluck()
      .all(tablePrefix(appId));
    const collections = '(SELECT connection_id FROM app_collections WHERE app_id = ?)';
    transaction(db, () => {
      for (const name of names) db.exec(`DROP TABLE ${quotedName(name)}`);
      db.prepare(`DELETE FROM app_collection_tables WHERE connection_id IN ${collections}`).run(appId);
      db.prepare(`DELETE FROM app_records WHERE connection_id IN ${collections}`).run(appId);
      db.prepare('DELETE FROM app_record_receipts WHERE app_id = ?').run(appId);
      db.prepare('DELETE FROM app_collections WHERE app_id = ?').run(appId);
    });
  }

  /** Names only, so no access level is asked. */
  tables(owner: string): { name: string; connection: string; fields: string[] }[] {
    return [...this.#tables.values()]
      .filter((table) => table.owner === owner)
      .map(({ definition, connection, fields }) => ({
        name: definition.name,
        connection,
        fields: fields.map(([key]) => key).sort(),
      }));
  }

  get(appId: string, connection: string, id: string): { record: CollectionRecord | null } {
    return { record: this.#authorize(appId, connection, 'database.read').get(id) };
  }

  ids(appId: string, connection: string): string[] {
    return this.#authorize(appId, connection, 'database.read').ids();
  }

  list(
    appId: string,
    connection: string,
    cursor?: string,
    limit = DEFAULT_LIMIT,
  ): { records: CollectionRecord[]; nextCursor: string | null } {
    const table = this.#authorize(appId, connection, 'database.read');
    const after = cursor ? positionOf(cursor, appId, connection) : '';
    requireLimit(limit, MAX_LIST);
    const found = table.list(after, limit + 1);
    const records = found.slice(0, limit);
    const last = records.at(-1);
    return { records, nextCursor: last && found.length > limit ? cursorAt(appId, connection, last.id) : null };
  }

  /** Lets other work run in between, and goes on only while the app may search. */
  async find(
    appId: string,
    connection: string,
    query: string,
    limit = DEFAULT_LIMIT,
  ): Promise<{ records: CollectionRecord[] }> {
    const text = query.trim();
    if (text === '' || text.length > MAX_QUERY_LENGTH) throw new EntryError('invalid_args');
    requireLimit(limit, MAX_FIND);
    const records: CollectionRecord[] = [];
    for (let after: string | null = ''; after !== null && records.length < limit; await setImmediate()) {
      const found = this.#authorize(appId, connection, 'database.find').search(text, after);
      records.push(...found.records);
      after = found.next;
    }
    return { records: records.slice(0, limit) };
  }

  put(appId: string, input: PutInput): RecordOutcome {
    const { connection, id, expectedRevision, body } = input;
    const table = this.#authorize(appId, connection, 'database.write');
    if (
      Buffer.byteLength(JSON.stringify(body)) > MAX_BODY_BYTES ||
      !matchesRecordSchema(table.definition.schema, body)
    ) {
      throw new EntryError('invalid_args');
    }
    return this.#mutate(appId, 'put', input, (db) => {
      const known = ledgerRow(db, connection, id);
      const revision = known?.revision ?? 0;
      if (revision !== expectedRevision) return { state: 'conflict', revision };
      if (!table.get(id) && table.count() >= MAX_RECORDS) throw new EntryError('rate_limited');
      const now = Date.now();
      const record = { id, revision: revision + 1, body, createdAt: known?.createdAt ?? now, updatedAt: now };
      keptStatement(
        db,
        `INSERT INTO app_records VALUES (?, ?, ?, NULL, ?, ?) ON CONFLICT (connection_id, id)
        DO UPDATE SET revision = excluded.revision, body = NULL, updated_at = excluded.updated_at`,
      ).run(connection, id, record.revision, record.createdAt, record.updatedAt);
      table.write(record);
      return { state: 'written', record };
    });
  }

  delete(appId: string, input: DeleteInput): RecordOutcome {
    const { connection, id, expectedRevision } = input;
    const table = this.#authorize(appId, connection, 'database.delete');
    return this.#mutate(appId, 'delete', input, (db) => {
      const revision = ledgerRow(db, connection, id)?.revision ?? 0;
      if (revision !== expectedRevision) return { state: 'conflict', revision };
      if (!table.get(id)) return { state: 'absent', revision };
      table.delete(id);
      keptStatement(
        db,
        'UPDATE app_records SET revision = ?, body = NULL, updated_at = ? WHERE connection_id = ? AND id = ?',
      ).run(revision + 1, Date.now(), connection, id);
      return { state: 'deleted', revision: revision + 1 };
    });
  }

  #tablesOf({ id, collections }: AppDefinition): CollectionTable[] {
    return collections.map((collection) => new CollectionTable(this.#db(), id, collection));
  }

  #install(tables: readonly CollectionTable[]): void {
    transaction(this.#db(), () => {
      for (const table of tables) table.install();
    });
  }

  /** The level `ask` passes: the user was asked before the call. */
  #authorize(appId: string, connection: string, action: string): CollectionTable {
    if (!this.#access.available(appId) || this.#access.check(appId, connection, action) === 'off') {
      throw new EntryError('unauthorized');
    }
    const table = this.#tables.get(connection);
    if (!table) throw new EntryError('not_found');
    return table;
  }

  /** Answers a repeated request with its first result, whatever has happened to the record since. */
  #mutate(
    appId: string,
    operation: 'put' | 'delete',
    input: PutInput | DeleteInput,
    change: (db: Connection) => RecordOutcome,
  ): RecordOutcome {
    const db = this.#db();
    const request = [appId, operation, input.connection, input.requestKey];
    const fingerprint = recordDigest(input);
    return transaction(db, () => {
      const receipt = keptStatement<string[], { fingerprint: string; result: string }>(
        db,
        `SELECT fingerprint, result FROM app_record_receipts
        WHERE app_id = ? AND operation = ? AND connection_id = ? AND request_key = ?`,
      ).get(...request);
      if (receipt) {
        if (receipt.fingerprint !== fingerprint) throw new EntryError('invalid_args');
        const first: RecordOutcome = JSON.parse(receipt.result);
        if (first.state === 'written' && 'body' in input) first.record.body = input.body;
        return first;
      }
      const count = receiptCount(db, appId);
      if (count >= MAX_RECEIPTS) throw new EntryError('rate_limited');
      const result = change(db);
      keptStatement(db, 'INSERT INTO app_record_receipts VALUES (?, ?, ?, ?, ?, ?)').run(
        ...request,
        fingerprint,
        receiptText(result),
      );
      dropOldReceipts(db, appId, count + 1);
      return result;
    });
  }
}

function ledgerRow(db: Connection, connection: string, id: string): LedgerRow | undefined {
  return keptStatement<[string, string], LedgerRow>(
    db,
    'SELECT revision, created_at AS createdAt FROM app_records WHERE connection_id = ? AND id = ?',
  ).get(connection, id);
}

/** Without the record's body, which a repeated request brings again: what the user deletes must not stay here. */
function receiptText(result: RecordOutcome): string {
  if (result.state !== 'written') return JSON.stringify(result);
  return JSON.stringify({ ...result, record: { ...result.record, body: undefined } });
}

function receiptCount(db: Connection, appId: string): number {
  const sql = 'SELECT count(*) AS count FROM app_record_receipts WHERE app_id = ?';
  return keptStatement<[string], { count: number }>(db, sql).get(appId)!.count;
}

/** In the order in which they were stored. */
function dropOldReceipts(db: Connection, appId: string, count: number): void {
  if (count <= KEPT_RECEIPTS) return;
  const oldest = 'SELECT rowid FROM app_record_receipts WHERE app_id = ? ORDER BY rowid LIMIT ?';
  keptStatement(db, `DELETE FROM app_record_receipts WHERE rowid IN (${oldest})`).run(appId, count - KEPT_RECEIPTS);
}

/**
 * Older versions kept the bodies too. They can be gigabytes, so they go some at a time while the program does other
 * work, and the next start takes those that are left.
 */
async function dropReceiptBodies(db: Connection, appId: string): Promise<void> {
  const ids = 'SELECT rowid FROM app_record_receipts WHERE app_id = ? AND rowid > ? ORDER BY rowid LIMIT 50';
  const lastOfStep = db.prepare<[string, number], number | null>(`SELECT max(rowid) FROM (${ids})`).pluck();
  const drop = db.prepare(`UPDATE app_record_receipts SET result = json_remove(result, '$.record.body')
    WHERE app_id = ? AND rowid > ? AND rowid <= ? AND operation = 'put' AND instr(result, '"body":') > 0`);
  for (let after = 0; ; ) {
    await setImmediate();
    const last = db.open ? lastOfStep.get(appId, after) : null;
    if (!last) return;
    drop.run(appId, after, last);
    after = last;
  }
}

function requireLimit(limit: number, most: number): void {
  if (!Number.isInteger(limit) || limit < 1 || limit > most) throw new EntryError('invalid_args');
}

function cursorAt(appId: string, connection: string, id: string): string {
  return Buffer.from(JSON.stringify([appId, connection, id])).toString('base64url');
}

/** A cursor serves only the app and the collection for which it was made. */
function positionOf(cursor: string, appId: string, connection: string): string {
  const [owner, source, id, ...rest] = parseList(Buffer.from(cursor, 'base64url').toString());
  if (owner !== appId || source !== connection || typeof id !== 'string' || rest.length > 0) {
    throw new EntryError('invalid_args');
  }
  return id;
}
