import Database from 'better-sqlite3-multiple-ciphers';
import { PiiService } from './internal/pii-service.ts';
import { saveAllFields } from './internal/profile-fields.ts';
import { resetProfileTestData } from './internal/testing/reset-profile-test-data.ts';
import { PROFILE_SCHEMA } from './schema.ts';

/** The redactor of a profile with the given texts by label, or of the test mode's applicant. */
export function testRedactor(values?: Record<string, string>): Pick<PiiService, 'redact' | 'restore'> {
  const db = new Database(':memory:').exec(PROFILE_SCHEMA);
  resetProfileTestData(db);
  if (values) {
    const fields = Object.entries(values).map(([label, value]) => {
      return { id: label, label, fieldType: label === 'Phone' ? ('phone' as const) : ('text' as const), value };
    });
    saveAllFields(db, '1', fields, '2025-01-16T00:00:00Z');
  }
  return new PiiService(db);
}
