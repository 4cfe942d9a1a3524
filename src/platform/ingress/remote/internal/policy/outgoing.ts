import { type ApplicationMessage, decodeMessage } from '../protocol/messages.ts';

/** Whether the link can carry it: the phone would wait for ever for an answer that is dropped on its way. */
export function canCarry(message: ApplicationMessage, maxBytes: number): boolean {
  const bytes = Buffer.from(JSON.stringify(message));
  if (bytes.length > maxBytes) return false;
  try {
    decodeMessage(bytes);
    return true;
  } catch {
    return false; // a fraction, half a character, too many levels
  }
}
