import type { CollectionRecord } from '../../../capabilities/database/index.ts';
import { redactJsonText } from '../../../platform/tool-base/index.ts';
import { PII_PREFIX, PII_TOKENS } from '../../../shared/pii-token.ts';

type Body = CollectionRecord['body'];
type Redact = (text: string) => string;

/**
 * The id of the record that a model means. It knows a private value only by its placeholder, which comes back as the value
 * stands in the profile: "Avery", where the record is called "avery".
 */
export function idMeant(id: string, ids: () => readonly string[], redact: Redact): string {
  const wanted = shown(id, redact);
  if (!wanted.includes(PII_PREFIX)) return id;
  const [meant = id, ...others] = ids().filter((it) => shown(it, redact) === wanted);
  if (others.length > 0) {
    throw new Error('Several records have this id, each with another spelling of a private value.');
  }
  return meant;
}

/** The fields as a model means them: those that look to it as before keep what is stored, be it a text or a number. */
export function bodyMeant(body: Body, stored: Body, redact: Redact): Body {
  const fields = Object.entries(body).map(([key, value]) => {
    const isLeft = Object.hasOwn(stored, key) && shown(stored[key], redact) === shown(value, redact);
    return [key, isLeft ? stored[key] : value];
  });
  return Object.fromEntries(fields);
}

/**
 * What an app keeps can hold the text of a placeholder. A model that sends it back would give the app the private value,
 * so it sees another text.
 */
export function withoutPlaceholders<Value>(value: Value): Value {
  const json = JSON.stringify(value).replace(PII_TOKENS, (token) => `[${token.slice(PII_PREFIX.length, -2)}]`);
  return JSON.parse(json);
}

/** In a list, as a value alone would not be read as JSON. */
function shown(value: unknown, redact: Redact): string {
  return redactJsonText(JSON.stringify(withoutPlaceholders([value])), redact);
}
