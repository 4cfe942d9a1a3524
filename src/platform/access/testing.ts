import Database from 'better-sqlite3-multiple-ciphers';
import type { Connection } from '../db/index.ts';
import { AccessService } from './internal/access-service.ts';
import type { AccessRegistration } from './internal/model.ts';
import { ACCESS_SCHEMA } from './schema.ts';

/** Access control as it is after its install, over a database in memory. */
export function createTestAccess(registration: AccessRegistration): { access: AccessService; db: Connection } {
  const db: Connection = new Database(':memory:');
  db.pragma('foreign_keys = ON');
  db.exec(ACCESS_SCHEMA);
  const access = new AccessService(() => db, registration);
  access.ensureBuiltIns();
  return { access, db };
}
