/*
 * Derives a full name from the first and last name and writes it into the record it is given.
 * Camel-case keys and spaced labels are handled apart, so parts in one style never complete a name
 * in the other.
 */
import { createLogger } from '../../../../../platform/logging/index.ts';

const log = createLogger('full-name');

/** Forms ask for it, and profiles rarely have it. */
export function synthesizeFullName(record: Record<string, unknown>): void {
  if (fill(record, 'fullName', ['firstName', 'lastName'])) {
    log.debug('synthesized fullName from firstName + lastName');
  }
  if (fill(record, 'Full Name', ['First Name', 'Last Name'])) {
    log.debug('synthesized "Full Name" from "First Name" + "Last Name"');
  }
}

function fill(record: Record<string, unknown>, key: string, parts: string[]): boolean {
  const name = parts
    .map((part) => namePart(record[part]))
    .filter(Boolean)
    .join(' ');
  // A missing, null or empty name is filled, and any other is kept.
  if (name === '' || (record[key] ?? '') !== '') return false;
  record[key] = name;
  return true;
}

function namePart(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
