/*
 * Makes a change repeatable by storing its result under the caller and the request key, with a
 * fingerprint of the operation to tell a repetition from a different request.
 */
import { type Connection, keptStatement } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { fingerprint } from './node-table.ts';
import type { VfsMutationResult } from './types.ts';

const MAX_KEY_LENGTH = 200;

export interface Request {
  caller: string;
  key: string;
  operation: unknown[];
}

/** Carries a request out once. Its repetition gets the first result. Runs inside the transaction of the change. */
export function once(db: Connection, request: Request, change: () => VfsMutationResult): VfsMutationResult {
  const { caller, key, operation } = request;
  if (!isKey(caller) || !isKey(key)) throw new EntryError('invalid_args', 'Invalid mutation key.');
  const digest = fingerprint(operation);
  const receipt = keptStatement<[string, string], { fingerprint: string; result_json: string }>(
    db,
    'SELECT fingerprint, result_json FROM vfs_receipts WHERE caller = ? AND request_key = ?',
  ).get(caller, key);
  if (receipt) {
    // This is the answer of that time, even if the path has changed since.
    if (receipt.fingerprint === digest) return JSON.parse(receipt.result_json);
    throw new EntryError('invalid_args', 'Request key was used for another operation.');
  }
  // If the change throws, no receipt is stored and the key can be tried again. A conflict is a
  // result, so it is stored and a repetition gets it again.
  const result = change();
  keptStatement(db, 'INSERT INTO vfs_receipts (caller, request_key, fingerprint, result_json) VALUES (?, ?, ?, ?)').run(
    caller,
    key,
    digest,
    JSON.stringify(result),
  );
  return result;
}

function isKey(text: string): boolean {
  return text.length > 0 && text.length <= MAX_KEY_LENGTH;
}
