/*
 * Keeps the fields of a profile as rows of one SQLite table and turns them back into the objects
 * that the rest of the program uses. Values are stored as text: a string as it is, anything else
 * as JSON, and on the way out only the compound types are parsed again. A save replaces all rows
 * of the profile, while reconciling updates single rows in place. Reading does not reconcile by
 * itself, so a caller who wants the defaults applied calls reconcileDefaultFields before
 * getFields.
 */
import { randomUUID } from 'node:crypto';
import { type Connection, keptStatement, transaction } from '../../../platform/db/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import {
  DECLINE_TO_ANSWER,
  DEFAULT_FIELDS,
  DEMOGRAPHIC_LABELS,
  type DefaultField,
  LEGACY_DECLINE_PHRASES,
} from './default-fields.ts';

/**
 * Only these are parsed on reading. All other values come back as text, so a boolean saved as true
 * is read as 'true'.
 */
const COMPOUND_TYPES: readonly string[] = ['phone', 'address', 'education', 'experience'];
/**
 * Found by the exact label: a field that the user calls 'email' is not the default 'Email' and is
 * left alone.
 */
const DEFAULTS = new Map(DEFAULT_FIELDS.map((it) => [it.label, it]));

interface FieldRow {
  id: string;
  profile_id: string;
  label: string;
  field_type: ProfileField['fieldType'];
  value: string;
  options: string | null;
  pii_type: Exclude<ProfileField['piiType'], undefined>;
  sort_order: number;
}

/**
 * The columns that a default decides. The names are also those of the parameters in the update
 * below.
 */
type Canonical = Pick<FieldRow, 'field_type' | 'value' | 'options' | 'pii_type'>;

const log = createLogger('profile-db');

export function getFields(db: Connection, profileId: string): ProfileField[] {
  return readRows(db, profileId).map(rowToField);
}

export function saveAllFields(
  db: Connection,
  profileId: string,
  fields: readonly Omit<ProfileField, 'profileId' | 'sortOrder'>[],
  now = new Date().toISOString(),
): void {
  const insert = db.prepare(`INSERT INTO profile_fields
    (id, profile_id, label, field_type, value, options, pii_type, sort_order, created_at, updated_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`);
  // Without the transaction, an insert that fails, for instance on an id given twice, would leave
  // the profile without its old fields.
  transaction(db, () => {
    db.prepare('DELETE FROM profile_fields WHERE profile_id = ?').run(profileId);
    for (const [position, { id, label, fieldType, value, options, piiType }] of fields.entries()) {
      // The place in the list becomes the sort order, whatever order the fields had before.
      const stored = [serializeValue(value), serializeOptions(options), piiType ?? null];
      insert.run(id, profileId, label, fieldType, ...stored, position, now, now);
    }
  });
}

/** Does nothing for a profile that has fields. */
export function seedDefaultFields(db: Connection, profileId: string): void {
  if (readRows(db, profileId).length > 0) return;
  saveAllFields(
    db,
    profileId,
    DEFAULT_FIELDS.map((it) => ({ ...it, id: randomUUID(), options: it.options && [...it.options] })),
  );
  log.info(`default fields seeded: ${DEFAULT_FIELDS.length}`);
}

/**
 * Gives the fields with a default's label its type, options and category again. Values stay, but for old ways to
 * decline an answer. A default field that the user removed is not brought back.
 */
export function reconcileDefaultFields(db: Connection, profileId: string): void {
  transaction(db, () => {
    let refreshed = 0;
    let migrated = 0;
    // The rows are all in memory before the first update, so no query is open while the table
    // changes.
    for (const row of readRows(db, profileId)) {
      const canonical = canonicalForm(row);
      // Rows that are right already are not written, so reading a settled profile changes nothing
      // in the database.
      if (!canonical || isSame(row, canonical)) continue;
      db.prepare(`UPDATE profile_fields
        SET field_type = @field_type, value = @value, options = @options, pii_type = @pii_type, updated_at = @now
        WHERE id = @id`).run({ ...canonical, id: row.id, now: new Date().toISOString() });
      refreshed++;
      if (canonical.value !== row.value) migrated++;
    }
    if (refreshed > 0) log.info(`reconcile: fields=${refreshed}${migrated > 0 ? `, migrated values=${migrated}` : ''}`);
  });
}

function readRows(db: Connection, profileId: string): FieldRow[] {
  const sql = 'SELECT * FROM profile_fields WHERE profile_id = ? ORDER BY sort_order';
  return keptStatement<[string], FieldRow>(db, sql).all(profileId);
}

function canonicalForm({ label, value }: FieldRow): Canonical | null {
  const standard = DEFAULTS.get(label);
  if (!standard) return null;
  return {
    field_type: standard.fieldType,
    value: declinesInOldWords(standard, value) ? DECLINE_TO_ANSWER : value,
    options: serializeOptions(standard.options),
    pii_type: standard.piiType,
  };
}

function declinesInOldWords({ label, options }: DefaultField, value: string): boolean {
  // A value that is still among the options is a valid answer and stays. Otherwise case and outer
  // blanks do not count: ' PREFER not to say ' is compared as 'prefer not to say'.
  if (!DEMOGRAPHIC_LABELS.includes(label) || options?.includes(value)) return false;
  return LEGACY_DECLINE_PHRASES.includes(value.trim().toLowerCase());
}

function isSame(row: FieldRow, { field_type, value, options, pii_type }: Canonical): boolean {
  return row.field_type === field_type && row.value === value && row.options === options && row.pii_type === pii_type;
}

function serializeValue(value: unknown): string {
  if (typeof value === 'string') return value;
  return value == null ? '' : JSON.stringify(value);
}

function serializeOptions(options: readonly string[] | null | undefined): string | null {
  // An empty list and a missing one are both stored as null, so that isSame can compare the texts
  // directly.
  return options?.length ? JSON.stringify(options) : null;
}

function rowToField(row: FieldRow): ProfileField {
  const { label, field_type: fieldType, value, options } = row;
  // A compound value that is no JSON, such as the empty text of a new address, comes back as that
  // text. Broken options come back as null.
  return {
    id: row.id,
    profileId: row.profile_id,
    label,
    fieldType,
    value: COMPOUND_TYPES.includes(fieldType) ? parse(value, `value of ${label}`, value) : value,
    options: options === null ? null : parse(options, `options of ${label}`, null),
    piiType: row.pii_type,
    sortOrder: row.sort_order,
  };
}

function parse<Fallback>(json: string, what: string, fallback: Fallback) {
  try {
    return JSON.parse(json);
  } catch {
    // Names the field but not its content, which is personal and does not belong in a log.
    log.warn(`the ${what} is no JSON`);
    return fallback;
  }
}
