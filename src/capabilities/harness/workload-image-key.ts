import { randomBytes } from 'node:crypto';
import type { Connection } from '../../platform/db/index.ts';

/** The installation's own key. It is made once and outlives the deletion of all data, since old receipts need it. */
export function loadWorkloadImageKey(db: Connection): Buffer {
  db.prepare('INSERT OR IGNORE INTO workload_image_key (id, key_hex) VALUES (1, ?)').run(
    randomBytes(32).toString('hex'),
  );
  const key = db.prepare('SELECT key_hex FROM workload_image_key WHERE id = 1').pluck().get();
  if (typeof key !== 'string' || !/^[0-9a-f]{64}$/.test(key)) throw new Error('Invalid stored workload image key');
  return Buffer.from(key, 'hex');
}
