import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { readPhoneNode } from './phone-input.page.js';

interface ShownPhone {
  text: string;
  /** Of the country that is chosen beside the number. */
  code: string;
}

/** The number as the page writes it, or null where that is another one. */
export async function readPhone(bridge: BrowserBridge, backendId: number, wanted: string): Promise<string | null> {
  const shown = (await bridge.callOnRef(backendId, readPhoneNode)) as ShownPhone | undefined;
  return shown && isSamePhone(shown, wanted) ? shown.text : null;
}

/** A page may leave the country's code to the list beside the number, and then put a 0 before it. */
export function isSamePhone({ text, code }: ShownPhone, wanted: string): boolean {
  const [shown, digits] = [text, wanted].map((it) => it.replace(/\D/g, '')) as [string, string];
  if (shown === digits) return true;
  const isComplete = text.trim().startsWith('+');
  const numbers = isComplete ? [shown] : [code + shown, code + shown.replace(/^0/, '')];
  if (wanted.trim().startsWith('+')) return code !== '' && numbers.includes(digits);
  return digits !== '' && numbers.some((it) => it === code + digits || it === code + digits.replace(/^0/, ''));
}
