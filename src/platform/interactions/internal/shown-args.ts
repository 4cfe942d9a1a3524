import { isPlainObject } from '../../../shared/plain-object.ts';
import { truncated } from '../../../shared/truncated.ts';
import { withoutLogin } from '../../../shared/web/parse-url.ts';
import { redactedBeginning, redactJsonText } from '../../tool-base/index.ts';

const TEXT_LIMIT = 16 * 1024;
/** They turn letters around, so that one name reads as another. */
const TURNING_MARKS = /[\u202a-\u202e\u2066-\u2069]/g;

/** The arguments of a call as the user may read them. */
export function shownArgs(args: unknown, redact: (text: string) => string): { name: string; text: string }[] {
  if (!isPlainObject(args)) return [];
  return Object.entries(args).flatMap(([name, given]) => {
    const value = name === 'url' && typeof given === 'string' ? withoutLogin(given) : given;
    const beginning = redactedBeginning(textOf(value), TEXT_LIMIT, redact);
    const shown: object = JSON.parse(redactJsonText(JSON.stringify({ [name]: beginning ?? value }), redact));
    const isCut = beginning !== undefined;
    return Object.entries(shown).map(([shownName, it]) => ({ name: shownName, text: shownText(textOf(it), isCut) }));
  });
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : String(JSON.stringify(value, null, 2));
}

function shownText(text: string, isCut: boolean): string {
  const shown = truncated(text, TEXT_LIMIT, isCut || text.length > TEXT_LIMIT);
  return shown.replace(TURNING_MARKS, (mark) => `\\u${mark.charCodeAt(0).toString(16)}`);
}
