/*
 * Builds a PiiService for tests over a database in memory: the schema comes first, then the test
 * data, then the caller's values, and the service is made last, over the finished fields.
 */
import Database from 'better-sqlite3-multiple-ciphers';
import { PiiService } from './internal/pii-service.ts';
import { getFields, saveAllFields } from './internal/profile-fields.ts';
import { resetProfileTestData } from './internal/testing/reset-profile-test-data.ts';
import { PROFILE_SCHEMA } from './schema.ts';

/** The real redactor over the test mode's applicant; `changes` are other values, by label. */
export function testRedactor(changes: Record<string, string> = {}): Pick<PiiService, 'redact' | 'restore'> {
  const db = new Database(':memory:').exec(PROFILE_SCHEMA);
  resetProfileTestData(db);
  // With `??` an empty text in `changes` does replace the value, and a label that no field has is
  // ignored.
  const fields = getFields(db, '1').map((field) => ({ ...field, value: changes[field.label] ?? field.value }));
  saveAllFields(db, '1', fields);
  return new PiiService(db);
}
