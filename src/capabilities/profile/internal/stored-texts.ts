import type { UserProfile } from '../../../shared/sdk/index.ts';
import { PiiMap } from './pii-map.ts';

/**
 * A model gets the profile with placeholders and sends it back whole. One placeholder stands for a value in any letter
 * case, or for the cities of several addresses, but only one text comes back in its place. This gives every text that
 * the model left alone its stored form again.
 */
export function keepStoredTexts(edited: UserProfile, stored: UserProfile): UserProfile {
  const pii = new PiiMap();
  pii.buildFromFields(stored.fields);
  const keep = <Part>(part: Part, original: unknown): Part => {
    const texts = Map.groupBy(textsOf(original), (text) => pii.restore(pii.redact(text)));
    return mapTexts(part, (text) => texts.get(text)?.shift() ?? text);
  };

  const storedFields = new Map(stored.fields.map((it) => [it.id, it]));
  return {
    ...edited,
    defaultResumeMarkdown: keep(edited.defaultResumeMarkdown ?? null, stored.defaultResumeMarkdown),
    fields: edited.fields.map((field) => keep(field, storedFields.get(field.id))),
  };
}

/** A copy of a JSON value with every text in it changed. The names of members stay. */
export function mapTexts<Value>(value: Value, change: (text: string) => string): Value {
  return JSON.parse(JSON.stringify(value), (_key, part) => (typeof part === 'string' ? change(part) : part));
}

export function textsOf(value: unknown): string[] {
  const texts: string[] = [];
  mapTexts(value ?? null, (text) => {
    texts.push(text);
    return text;
  });
  return texts;
}
