import { redactJsonText } from '../../platform/tool-base/index.ts';
import { PII_TOKENS } from '../../shared/pii-token.ts';

const LINE = /.+/g;
/** Such as `Math.max` or `max-width`, wherever it stands. */
const EXPRESSION = /(?<![\p{L}\p{N}])[\p{L}\p{N}]*[^\s"'`()[\]{}<>,;\p{L}\p{N}][^\s"'`()[\]{}<>,;]*/gu;
const WORD = /[\p{L}\p{N}]+/gu;
/** What people read: a word there is spelled as in the profile, whatever else is called so. */
const SHOWN_TEXT = /"[^"\n]*"|'[^'\n]*'|`[^`]*`|>[^<>{}=;]*</g;

/**
 * Puts private values into a text for a file as they are spelled there. The code of a user called Max has `Math.max` in
 * it, which a model sees and writes only with a placeholder for the name: that would come back as `Math.Max`. What the
 * file has in several spellings keeps its placeholder. A text for people keeps only the lines that stay.
 */
export function spelledAsIn(file: string, text: string, redact: (text: string) => string, isForPeople = false): string {
  const spellings = (pattern: RegExp) => {
    const parts = [...new Set(file.match(pattern))];
    const shown: string[] = JSON.parse(redactJsonText(JSON.stringify(parts), redact));
    const known = Map.groupBy(parts, (_, index) => shown[index]!);
    return (part: string) => {
      const [spelling, ...others] = known.get(part) ?? [];
      return spelling === undefined || others.length > 0 ? part : spelling;
    };
  };
  const ofLine = spellings(LINE);
  if (isForPeople) return text.replace(LINE, ofLine);
  const [ofExpression, ofWord] = [spellings(EXPRESSION), spellings(WORD)];
  return text.replace(LINE, (line) => {
    const known = ofLine(line);
    if (known !== line) return known;
    return outside(SHOWN_TEXT, line.replace(EXPRESSION, ofExpression), (code) => code.replace(PII_TOKENS, ofWord));
  });
}

/** Changes what does not match. */
function outside(pattern: RegExp, text: string, change: (part: string) => string): string {
  const kept = text.match(pattern) ?? [];
  return text.split(pattern).reduce((result, part, index) => result + change(part) + (kept[index] ?? ''), '');
}
