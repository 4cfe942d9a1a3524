import { type ApplicationMessage, decodeMessage } from '../protocol/messages.ts';

/**
 * The message as it will arrive. Null when the link cannot carry it: with a fraction, half a character, too many levels.
 * It would be dropped on its way, and the phone would wait for ever.
 */
export function asCarried(message: object, maxBytes: number): ApplicationMessage | null {
  try {
    const bytes = Buffer.from(JSON.stringify(message));
    return bytes.length <= maxBytes ? decodeMessage(bytes) : null;
  } catch {
    return null;
  }
}
