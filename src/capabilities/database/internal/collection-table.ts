import { matchesRecordSchema } from '../../../platform/app-host/index.ts';
import { type Connection, keptStatement, quotedName } from '../../../platform/db/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import { compareKeys } from '../../../shared/canonical.ts';
import type { AppDefinition, RecordView } from '../../../shared/sdk/index.ts';
import { registerStringCheck } from '../schema.ts';
import { recordDigest } from './record-digest.ts';
import { containsText } from './text-search.ts';

export type CollectionRecord = RecordView;
export type CollectionDefinition = AppDefinition['collections'][number];
type FieldSchema = CollectionDefinition['schema']['properties'][string];
type Value = CollectionRecord['body'][string];

const NAME = /^[a-z][a-z0-9-]{0,63}$/;
const MAX_FIELDS = 32;
const MAX_KEY_LENGTH = 128;
const ENGINE_KEYS = ['rowid', '_rowid_', 'oid'];
/** So many records of the largest size are searched in a few milliseconds. */
const SEARCH_STEP = 20;
const COLUMN_TYPES = { string: 'TEXT', number: 'REAL', boolean: 'INTEGER', null: 'ANY' } as const;

/** One collection as a table of its own, whose constraints admit only records that the collection's schema admits. */
export class CollectionTable {
  readonly owner: string;
  readonly definition: CollectionDefinition;
  readonly name: string;
  /** The id of the collection's connection in access control. */
  readonly connection: string;
  /** A field's place is its bit in `__present`, which tells an absent field from one that is null. */
  readonly fields: readonly (readonly [key: string, schema: FieldSchema])[];
  /** Compared with the text that the engine keeps, so every character counts. */
  readonly ddl: string;
  readonly #db: Connection;

  constructor(db: Connection, owner: string, definition: CollectionDefinition) {
    this.#db = db;
    this.owner = owner;
    this.definition = definition;
    this.name = `${tablePrefix(owner)}${definition.name}`;
    this.connection = `database:${owner}:${definition.name}`;
    this.fields = Object.entries(definition.schema.properties).sort(([a], [b]) => compareKeys(a, b));
    if (!NAME.test(owner) || !NAME.test(definition.name) || !areUsableKeys(this.fields.map(([key]) => key))) {
      throw invalidCollection();
    }
    this.ddl = this.#createStatement();
    registerStringCheck(db);
  }

  /** Refuses a schema other than the one under which the collection was first installed. */
  validate(): void {
    const stored = this.#storedDdl();
    if (stored === this.ddl) return; // unlike the fingerprint, it is the same for any order of the required fields
    const fingerprint = this.#installedFingerprint();
    if (fingerprint !== undefined && fingerprint !== recordDigest(this.definition.schema)) throw invalidCollection();
    if (stored !== undefined && !this.#isLeftOver()) throw invalidCollection();
  }

  /** Must run in a transaction. */
  install(): void {
    this.validate();
    if (this.#storedDdl() !== this.ddl) this.#db.exec(`DROP TABLE IF EXISTS ${quotedName(this.name)}; ${this.ddl}`);
    const { name, schema } = this.definition;
    this.#db
      .prepare('INSERT OR IGNORE INTO app_collections VALUES (?, ?, ?, ?)')
      .run(this.connection, this.owner, name, recordDigest(schema));
    const isMoved = this.#db
      .prepare('SELECT 1 FROM app_collection_tables WHERE connection_id = ?')
      .get(this.connection);
    if (isMoved) return;
    this.#moveOlderRecords();
    this.#db.prepare('UPDATE app_records SET body = NULL WHERE connection_id = ?').run(this.connection);
    this.#db
      .prepare('INSERT INTO app_collection_tables VALUES (?, ?, ?)')
      .run(this.connection, this.name, JSON.stringify(schema));
  }

  get(id: string): CollectionRecord | null {
    return this.#select('WHERE __id = ?', id)[0] ?? null;
  }

  ids(): string[] {
    const sql = `SELECT ${asBytes('__id')} FROM ${quotedName(this.name)}`;
    return this.#db.prepare<[], Buffer>(sql).pluck().all().map(String);
  }

  list(after: string, limit: number): CollectionRecord[] {
    return this.#select('WHERE __id > ? ORDER BY __id LIMIT ?', after, limit);
  }

  /**
   * Looks for the text in the string fields of the next records. `next` is where to go on, or null at the end: a search
   * through a whole collection takes long.
   */
  search(query: string, after: string): { records: CollectionRecord[]; next: string | null } {
    const texts = this.fields.filter(([, { type }]) => type === 'string');
    if (texts.length === 0) return { records: [], next: null };
    const ids = this.#db
      .prepare<[string, number], Buffer>(
        `SELECT ${asBytes('__id')} FROM ${quotedName(this.name)} WHERE __id > ? ORDER BY __id LIMIT ?`,
      )
      .pluck()
      .all(after, SEARCH_STEP);
    const last = ids.at(-1)?.toString();
    if (last === undefined) return { records: [], next: null };
    const { condition, values } = containsText(
      texts.map(([key]) => quotedName(key)),
      query,
    );
    const records = this.#select(
      `WHERE __id > ? AND __id <= ? AND (${condition}) ORDER BY __id`,
      after,
      last,
      ...values,
    );
    return { records, next: ids.length < SEARCH_STEP ? null : last };
  }

  count(): number {
    return this.#db
      .prepare<[], number>(`SELECT count(*) FROM ${quotedName(this.name)}`)
      .pluck()
      .get()!;
  }

  /** Refuses a value that the table would not give back as it is, such as a text with half a character. */
  write(record: CollectionRecord): void {
    const { id, revision, createdAt, updatedAt, body } = record;
    const values = this.fields.map(([key]) => (Object.hasOwn(body, key) ? stored(body[key]!) : null));
    const columns = ['__id', '__revision', '__created_at', '__updated_at', '__present', ...this.#columnNames()];
    const updates = columns.slice(1).map((column) => `${column} = excluded.${column}`);
    keptStatement(
      this.#db,
      `INSERT INTO ${quotedName(this.name)} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
      ON CONFLICT (__id) DO UPDATE SET ${updates.join(', ')}`,
    ).run(
      id,
      revision,
      createdAt,
      updatedAt,
      this.#bits((key) => Object.hasOwn(body, key)),
      ...values,
    );
    const written = this.get(id);
    if (written?.id !== id || recordDigest(written.body) !== recordDigest(body)) throw invalidCollection();
  }

  delete(id: string): void {
    this.#db.prepare(`DELETE FROM ${quotedName(this.name)} WHERE __id = ?`).run(id);
  }

  /** One column with the constraint that holds it to its field's schema. */
  column(key: string, field: FieldSchema, index: number): string {
    const column = quotedName(key);
    const isPresent = `(__present & ${2 ** index}) != 0`;
    const isRequired = this.definition.schema.required.includes(key) && field.type !== 'null';
    const check = `(NOT (${isPresent}) AND ${column} IS NULL) OR ((${isPresent}) AND (${valueTest(column, field)}))`;
    return `${column} ${COLUMN_TYPES[field.type]}${isRequired ? ' NOT NULL' : ''} CHECK (${check})`;
  }

  /** Texts are read as bytes, since the engine ends a text at its first NUL. */
  selection(): string {
    const fields = this.fields.map(([key, { type }]) =>
      type === 'string' ? asBytes(quotedName(key)) : quotedName(key),
    );
    return [asBytes('__id'), '__revision', '__created_at', '__updated_at', '__present', ...fields].join(', ');
  }

  record(row: readonly unknown[]): CollectionRecord {
    const [id, revision, createdAt, updatedAt, present, ...values] = row as [Buffer, number, number, number, number];
    const body = this.fields.flatMap(([key, { type }], index) =>
      Math.floor(present / 2 ** index) % 2 === 1 ? [[key, loaded(values[index], type)] as const] : [],
    );
    return { id: id.toString(), revision, body: Object.fromEntries(body), createdAt, updatedAt };
  }

  #createStatement(): string {
    const { required } = this.definition.schema;
    const requiredBits = this.#bits((key) => required.includes(key));
    const columns = this.fields.map(([key, field], index) => this.column(key, field, index));
    return [
      `CREATE TABLE ${quotedName(this.name)} (`,
      '      __id TEXT PRIMARY KEY NOT NULL,',
      '      __revision INTEGER NOT NULL CHECK (__revision > 0),',
      '      __created_at INTEGER NOT NULL, __updated_at INTEGER NOT NULL,',
      `      __present INTEGER NOT NULL CHECK (__present BETWEEN 0 AND ${2 ** columns.length - 1} AND (__present & ${requiredBits}) = ${requiredBits})`,
      `      ${columns.length > 0 ? `, ${columns.join(', ')}` : ''}`,
      '    ) STRICT',
    ].join('\n');
  }

  #bits(isSet: (key: string) => boolean): number {
    return this.fields.reduce((bits, [key], index) => (isSet(key) ? bits + 2 ** index : bits), 0);
  }

  #columnNames(): string[] {
    return this.fields.map(([key]) => quotedName(key));
  }

  #select(clause: string, ...values: unknown[]): CollectionRecord[] {
    const sql = `SELECT ${this.selection()} FROM ${quotedName(this.name)} ${clause}`;
    const rows = this.#db
      .prepare<unknown[], unknown[]>(sql)
      .raw()
      .all(...values);
    return rows.map((row) => this.record(row));
  }

  #installedFingerprint(): string | undefined {
    return this.#db
      .prepare<[string], string>('SELECT schema_fingerprint FROM app_collections WHERE connection_id = ?')
      .pluck()
      .get(this.connection);
  }

  #storedDdl(): string | undefined {
    return this.#db
      .prepare<[string], string>("SELECT sql FROM sqlite_master WHERE type = 'table' AND name = ?")
      .pluck()
      .get(this.name);
  }

  /** Deleting all data empties the tables but leaves them. The next app may give such a table another schema. */
  #isLeftOver(): boolean {
    return this.#installedFingerprint() === undefined && this.count() === 0;
  }

  /** Older versions kept the records of all collections in one table. */
  #moveOlderRecords(): void {
    const rows = this.#db
      .prepare<[string], Omit<CollectionRecord, 'body'> & { body: string }>(
        `SELECT id, revision, body, created_at AS createdAt, updated_at AS updatedAt FROM app_records
        WHERE connection_id = ? AND body IS NOT NULL`,
      )
      .all(this.connection);
    for (const row of rows) {
      const body = parsed(row.body);
      if (!matchesRecordSchema(this.definition.schema, body) || this.get(row.id)) throw invalidCollection();
      this.write({ ...row, body });
    }
  }
}

/** Begins the names of all tables of one app, and of no other: no id or name holds two underscores. */
export function tablePrefix(appId: string): string {
  return `app__${appId}__`;
}

function invalidCollection(): EntryError {
  return new EntryError('invalid_args', 'Invalid collection table or retained schema.');
}

function areUsableKeys(keys: readonly string[]): boolean {
  const folded = new Set(keys.map((key) => key.toLowerCase())); // the engine ignores the case of column names
  return keys.length <= MAX_FIELDS && folded.size === keys.length && keys.every(isUsableKey);
}

function isUsableKey(key: string): boolean {
  if (key === '' || key.length > MAX_KEY_LENGTH || key.includes('\0') || !key.isWellFormed()) return false;
  return !key.startsWith('__') && !ENGINE_KEYS.includes(key.toLowerCase());
}

function valueTest(column: string, field: FieldSchema): string {
  switch (field.type) {
    case 'string':
      return `${column} IS NOT NULL AND zivra_string_valid(${asBytes(column)}, ${field.minLength ?? 0}, ${field.maxLength}) = 1`;
    case 'number':
      return `${column} IS NOT NULL AND ${column} BETWEEN ${field.minimum} AND ${field.maximum}`;
    case 'boolean':
      return `${column} IS NOT NULL AND ${column} IN (0, 1)`;
    case 'null':
      return `${column} IS NULL`;
  }
}

function asBytes(column: string): string {
  return `CAST(${column} AS BLOB)`;
}

function stored(value: Value): string | number | null {
  return typeof value === 'boolean' ? Number(value) : value;
}

function loaded(value: unknown, type: FieldSchema['type']): Value {
  if (type === 'string') return (value as Buffer).toString();
  return type === 'boolean' ? value === 1 : (value as number | null);
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    throw invalidCollection();
  }
}
