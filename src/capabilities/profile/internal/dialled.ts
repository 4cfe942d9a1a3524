/** Italy and others, whose numbers keep their zero behind the code of the country. */
const CODES_BEFORE_ZERO = /^(?:\+|00)?(?:39|225|229|242|378)$/;

/** A phone number as it is dialled from abroad. */
export function dialled(code: string, number: string): string {
  if (!code) return number;
  return `${code} ${CODES_BEFORE_ZERO.test(code) ? number : number.replace(/^(?:\(0\)|(\(?)0)\s*/, '$1')}`.trim();
}
