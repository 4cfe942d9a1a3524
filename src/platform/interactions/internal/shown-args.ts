import { isPlainObject } from '../../../shared/plain-object.ts';
import { redactJsonText } from '../../tool-base/index.ts';

const TEXT_LIMIT = 16 * 1024;

/** The arguments of a call as the user may read them. */
export function shownArgs(args: unknown, redact: (text: string) => string): { name: string; text: string }[] {
  const shown: unknown = JSON.parse(redactJsonText(JSON.stringify(args ?? {}), redact));
  return isPlainObject(shown) ? Object.entries(shown).map(([name, value]) => ({ name, text: shownText(value) })) : [];
}

function shownText(value: unknown): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
  return text.length > TEXT_LIMIT ? `${text.slice(0, TEXT_LIMIT)}\n[Truncated]` : text;
}
