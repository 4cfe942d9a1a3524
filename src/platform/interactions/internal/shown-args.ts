import { isPlainObject } from '../../../shared/plain-object.ts';
import { truncated } from '../../../shared/truncated.ts';
import { redactEscaped, redactJsonText } from '../../tool-base/index.ts';

const TEXT_LIMIT = 16 * 1024;
/** No private value is longer. */
const VALUE_LIMIT = 64 * 1024;
/** To look for private values in a whole file would hold up the program. */
const READ_LIMIT = 2 * TEXT_LIMIT + VALUE_LIMIT;
/** They turn letters around, so that one name reads as another. */
const TURNING_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

/** The arguments of a call as the user may read them. */
export function shownArgs(args: unknown, redact: (text: string) => string): { name: string; text: string }[] {
  if (!isPlainObject(args)) return [];
  return Object.entries(args).flatMap(([name, value]) => {
    const text = textOf(value);
    const isCut = text.length > READ_LIMIT;
    const read = isCut ? redactEscaped(closedText(text.slice(0, READ_LIMIT)), redact) : value;
    const shown: object = JSON.parse(redactJsonText(JSON.stringify({ [name]: read }), redact));
    return Object.entries(shown).map(([shownName, it]) => ({ name: shownName, text: shownText(textOf(it), isCut) }));
  });
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : String(JSON.stringify(value, null, 2));
}

/** In JSON, the text in which it was cut has to end, or nobody could read what is escaped in it. */
function closedText(beginning: string): string {
  return `${beginning.replace(/\\+(u[\da-f]{0,3})?$/i, '')}"`;
}

/** Without the end of what was cut, which may be the first half of a private value. */
function shownText(text: string, isCut: boolean): string {
  const whole = isCut ? text.slice(0, -VALUE_LIMIT) : text;
  const shown = truncated(whole, TEXT_LIMIT, isCut || whole.length > TEXT_LIMIT);
  return shown.replace(TURNING_MARKS, (mark) => `\\u${mark.charCodeAt(0).toString(16)}`);
}
