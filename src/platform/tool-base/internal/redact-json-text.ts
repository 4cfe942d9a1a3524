import { isFixedName } from './fixed-names.ts';

/** Shorter numbers are counts and versions, longer ones may be a phone number or a postal code. */
const MIN_PRIVATE_DIGITS = 6;

/**
 * Redacts the texts, the names and the long numbers in a JSON text one by one, so that it stays valid JSON with the
 * meaning it had. Any other text is redacted as a whole.
 */
export function redactJsonText(text: string, redact: (text: string) => string): string {
  if (!/^\s*[[{]/.test(text)) return redact(text);
  let isChanged = false;
  const hide = (value: string) => {
    const hidden = redact(value);
    isChanged ||= hidden !== value;
    return hidden;
  };
  const hideName = (name: string) => (isFixedName(name) ? name : hide(name));

  try {
    const json = JSON.parse(text, (_name, value, { source = '' }) => {
      if (typeof value === 'string') return hide(value);
      if (typeof value === 'number') {
        const hidden = countDigits(source) >= MIN_PRIVATE_DIGITS ? hide(source) : source;
        // A number that is too long for JavaScript keeps its last digits this way.
        return hidden === source ? JSON.rawJSON(source) : hidden;
      }
      if (typeof value !== 'object' || value === null || Array.isArray(value) || JSON.isRawJSON(value)) return value;
      return Object.fromEntries(Object.entries(value).map(([name, member]) => [hideName(name), member]));
    });
    return isChanged ? JSON.stringify(json) : text;
  } catch {
    return redact(text); // no JSON, or too deep
  }
}

function countDigits(text: string): number {
  return text.replace(/\D/g, '').length;
}
