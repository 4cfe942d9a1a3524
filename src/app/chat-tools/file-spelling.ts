import { redactJsonText } from '../../platform/tool-base/index.ts';
import { PII_PREFIX, PII_TOKENS } from '../../shared/pii-token.ts';

/** Stands where the file itself has the text of a placeholder, until the others have got their values. */
const LITERAL_PREFIX = PII_PREFIX.replace('P', '\uffffP');
const LINE = /.+/g;
/** A number in several groups, such as a phone. One group says nothing about the spelling of the whole. */
const SPACED_NUMBER = /\+?\(?\d[\d./-]*(?:[ \u00a0()]+\d[\d./-]*)+/g;
/** Such as `Math.max` or `max-width`, wherever it stands. */
const EXPRESSION = /(?<![\p{L}\p{N}])[\p{L}\p{N}]*[^\s"'`()[\]{}<>,;\p{L}\p{N}][^\s"'`()[\]{}<>,;]*/gu;
/** Such as `MAX_ITEMS`, in which "MAX" is no spelling of the variable `max`. */
const NAME = /[\p{L}\p{N}_$]+/gu;
const WORD = /[\p{L}\p{N}]+/gu;
/** What people read: a word there is spelled as in the profile, whatever else is called so. */
const SHOWN_TEXT = /"[^"\n]*"|'[^'\n]*'|`[^`]*`|>[^<>{}=;]*</g;
const COMMENT = /\/[/*].*|<!--.*|^[ \t]*[*#].*/;
const NO_CODE = new RegExp(`${COMMENT.source}|${SHOWN_TEXT.source}`, 'gm');

/**
 * Puts private values into a text for a file as they are spelled there. The code of a user called Max has `Math.max` in
 * it, which a model sees and writes only with a placeholder for the name: that would come back as `Math.Max`. What the
 * file has in several spellings keeps its placeholder. A text for people keeps only the lines that stay.
 *
 * An app could put the text of a placeholder into a file to have it filled in. In lines that stay it comes back as it was
 * by `withLiterals`.
 */
export function spelledAsIn(file: string, text: string, redact: (text: string) => string, isForPeople = false): string {
  const spellings = (pattern: RegExp, source: string) => {
    const parts = [...new Set(source.match(pattern))];
    const shown: string[] = JSON.parse(redactJsonText(JSON.stringify(parts), redact));
    const known = Map.groupBy(parts, (_, index) => shown[index]!);
    return (part: string) => {
      const [spelling, ...others] = known.get(part) ?? [];
      return others.length > 0 ? undefined : spelling;
    };
  };
  const lines = spellings(LINE, file);
  const ofLine = (line: string) => lines(line)?.replaceAll(PII_PREFIX, LITERAL_PREFIX);
  if (isForPeople) return text.replace(LINE, (line) => ofLine(line) ?? line);
  const parted = file.replace(SPACED_NUMBER, ' ');
  const [ofExpression, ofWord] = [spellings(EXPRESSION, parted), spellings(WORD, parted)];
  const ofName = spellings(NAME, parted.replace(NO_CODE, ' '));
  return text.replace(LINE, (line) => {
    const known = ofLine(line);
    if (known !== undefined) return known;
    const spelled = line.replace(EXPRESSION, (it) => ofExpression(it) ?? it);
    return outside(SHOWN_TEXT, spelled, (code) => {
      return code.replace(NAME, (it) => ofName(it) ?? it).replace(PII_TOKENS, (it) => ofWord(it) ?? it);
    });
  });
}

export function withLiterals(text: string): string {
  return text.replaceAll(LITERAL_PREFIX, PII_PREFIX);
}

/** Changes what does not match. */
function outside(pattern: RegExp, text: string, change: (part: string) => string): string {
  const kept = text.match(pattern) ?? [];
  return text.split(pattern).reduce((result, part, index) => result + change(part) + (kept[index] ?? ''), '');
}
