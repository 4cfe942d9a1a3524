/** Every placeholder of a private value begins with it. */
export const PII_PREFIX = '__PII_';

/** Every placeholder of a text. The shortest run, since a value may stand between two of them. */
export const PII_TOKENS = /__PII_\w+?__/g;

/** The placeholder of a labelled profile value. Placeholders are stored, so the rule can never change. */
export function piiToken(label: string): string {
  return `${PII_PREFIX}${labelToSlug(label)}__`;
}

export function labelToSlug(label: string): string {
  return label
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
}
