import { createLogger } from '../../../../platform/logging/index.ts';
import type { ImagePart } from '../../../../platform/tool-base/index.ts';
import { isPlainObject } from '../../../../shared/plain-object.ts';

export interface Redaction {
  text(text: string): string;
  /** Throws for an image that the model must not see. Without this, nothing counts as an image. */
  image?(image: ImagePart): ImagePart;
}

const log = createLogger('content-redactor');

/**
 * Copies values with every text in them redacted. What occurs twice in them also does so in the copies. An object that
 * may hide a text where nobody can read it is refused.
 */
export function redactedCopier(redaction: Redaction): <T>(value: T) => T {
  const copies = new Map<object, object>();
  const copy = (value: unknown): unknown => {
    if (typeof value === 'string') return redaction.text(value);
    if (typeof value !== 'object' || value === null || value instanceof Date) return value;
    if (redaction.image && isImage(value)) return redaction.image(value);
    return copies.get(value) ?? copyObject(value);
  };
  return copy as <T>(value: T) => T;

  function copyObject(value: object): object {
    if (value instanceof Error) return fillError(remember(value, newErrorLike(value)), value);
    if (Array.isArray(value)) {
      const items = remember(value, [] as unknown[]);
      for (const item of value) items.push(copy(item));
      return items;
    }
    if (value instanceof Map) {
      const entries = remember(value, new Map());
      for (const [key, item] of value) entries.set(copy(key), copy(item));
      return entries;
    }
    if (value instanceof Set) {
      const members = remember(value, new Set());
      for (const member of value) members.add(copy(member));
      return members;
    }
    if (!isPlainObject(value)) throw refusal(value);
    const fields = remember(value, {});
    for (const [key, field] of Object.entries(value)) setField(fields, key, copy(field));
    return fields;
  }

  /** Before its content is copied, since that may lead back to it. */
  function remember<T extends object>(value: object, itsCopy: T): T {
    copies.set(value, itsCopy);
    return itsCopy;
  }

  function fillError(itsCopy: Error, error: Error): Error {
    // Some classes of the platform keep these two where only the original can read them.
    const keys = new Set<string | symbol>(['name', 'message', ...Reflect.ownKeys(error)]);
    for (const key of keys) {
      const { get, set, ...own } = Object.getOwnPropertyDescriptor(error, key) ?? { configurable: true };
      const field: unknown = Reflect.get(error, key);
      Object.defineProperty(itsCopy, key, { ...own, value: key === '_tag' ? field : copy(field) });
    }
    return itsCopy;
  }
}

function isImage(value: object): value is ImagePart {
  return 'type' in value && value.type === 'image' && 'data' in value && typeof value.data === 'string';
}

/** Its constructor may ask for anything, so it is not called. */
function newErrorLike(error: Error): Error {
  return Object.setPrototypeOf(new Error(), Object.getPrototypeOf(error));
}

/** An assignment to "__proto__" would not make a field. */
function setField(object: object, key: string, value: unknown): void {
  Object.defineProperty(object, key, { value, configurable: true, enumerable: true, writable: true });
}

function refusal(value: object): Error {
  const type = value.constructor?.name || 'unknown';
  log.error(`refusing to pass through non-plain object '${type}' during PII redaction`);
  return new Error(`Cannot safely redact non-plain object '${type}'`);
}
