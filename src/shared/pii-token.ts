/** Every placeholder of a private value begins with it. */
export const PII_PREFIX = '__PII_';

/** Every placeholder of a text. The shortest run, since a value may stand between two of them. */
export const PII_TOKENS = /__PII_\w+?__/g;

const OTHER_LETTER = /(?!\p{Script=Latin})\p{L}/u;

/** The placeholder of a labelled profile value. Placeholders are stored, so the rule can never change. */
export function piiToken(label: string): string {
  return `${PII_PREFIX}${labelToSlug(label)}__`;
}

/** What older texts have in its place: one for many labels, since the letters of other scripts do not count. */
export function olderPiiToken(label: string): string {
  return `${PII_PREFIX}${latinSlug(label)}__`;
}

/** Labels such as "E-mail" and "E mail" have the same placeholder: the first one keeps it, the next gets a number. */
export function distinctTokens(labelled: readonly (readonly [label: string, token: string])[]): string[] {
  const labels = new Map(labelled.toReversed().map(([label, token]) => [token, label]));
  return labelled.map(([label, wanted]) => {
    let token = wanted;
    for (let number = 2; (labels.get(token) ?? label) !== label; number++) {
      token = wanted.replace(/__$/, `_${number}__`);
    }
    labels.set(token, label);
    return token;
  });
}

function labelToSlug(label: string): string {
  const slug = latinSlug(label);
  if (!OTHER_LETTER.test(label)) return slug;
  return `${/[A-Z]/.test(slug) ? slug : 'DETAIL'}_${hashOf(label)}`;
}

function latinSlug(label: string): string {
  return label
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '_')
    .replace(/^_|_$/g, '');
}

/** Tells the few labels of a profile apart. It is that of Fowler, Noll and Vo. */
function hashOf(label: string): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < label.length; at++) hash = Math.imul(hash ^ label.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(16);
}
