/** Italy and others, whose numbers keep their zero behind the code of the country. */
const CODES_BEFORE_ZERO = /^(?:\+|00)?(?:39|225|229|242|378)$/;

/** A phone number as it is dialled from abroad. */
export function dialled(code: string, number: string): string {
  if (!code) return number;
  return `${code} ${CODES_BEFORE_ZERO.test(code) ? number : number.replace(/^(?:\(0\)|(\(?)0)\s*/, '$1')}`.trim();
}

/** The code and the number after it. People also write the number with its code, which may be another than the field's. */
export function phoneParts(code: string, number: string): [code: string, number: string] {
  const digits = code.replace(/\D/g, '').replace(/^00/, '');
  // No number of North America begins with a 1 of its own.
  if (digits === '1' && /^1(?:\D*\d){10}$/.test(number)) return [code, number.replace(/^1[\s.-]*/, '')];
  if (!/^\(?(?:\+|00)/.test(number)) return [code, number];
  const withCode = RegExp(`^\\(?(?:\\+|00)\\s*${digits}\\)?[\\s.-]*`);
  return digits && withCode.test(number) ? [code, number.replace(withCode, '')] : ['', number];
}
