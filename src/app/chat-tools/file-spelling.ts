import { redactJsonText } from '../../platform/tool-base/index.ts';
import { PII_TOKENS } from '../../shared/pii-token.ts';

const LINE = /.+/g;
/** Such as `Math.max`, which is another `max` than that of a text beside it. */
const EXPRESSION = /[^\s"'`()[\]{}<>,;]+/g;
const WORD = /[\p{L}\p{N}]+/gu;
/** What people read: the name of a person there is spelled as in the profile, whatever else is called so. */
const SHOWN_TEXT = /"[^"\n]*"|'[^'\n]*'|`[^`]*`|>[^<>{}=;]*</g;

/**
 * Puts private values into code as they are spelled there. The code of a user called Max has `Math.max` in it, which a
 * model sees and writes only with a placeholder for the name: that would come back as `Math.Max`. What the file has in
 * several spellings keeps its placeholder.
 */
export function spelledAsIn(file: string, text: string, redact: (text: string) => string): string {
  const spellings = (parts: string[] | null): Map<string, string> => {
    const found = [...new Set(parts)];
    const shown: string[] = JSON.parse(redactJsonText(JSON.stringify(found), redact));
    const known = Map.groupBy(found, (_, index) => shown[index]!);
    return new Map(
      [...known].flatMap(([part, [spelling, ...others]]) => (others.length > 0 ? [] : [[part, spelling!]])),
    );
  };
  const [lines, expressions, words] = [LINE, EXPRESSION, WORD].map((it) => spellings(file.match(it))) as Spellings[];
  const inCode = (code: string) =>
    code
      .replace(EXPRESSION, (part) => expressions!.get(part) ?? part)
      .replace(PII_TOKENS, (token) => words!.get(token) ?? token);
  return text.replace(LINE, (line) => lines!.get(line) ?? outside(SHOWN_TEXT, line, inCode));
}

type Spellings = Map<string, string>;

/** Changes what does not match. */
function outside(pattern: RegExp, text: string, change: (part: string) => string): string {
  const kept = text.match(pattern) ?? [];
  return text.split(pattern).reduce((result, part, index) => result + change(part) + (kept[index] ?? ''), '');
}
