import { redactJsonText } from '../../platform/tool-base/index.ts';
import { PII_TOKENS } from '../../shared/pii-token.ts';

const LINE = /.+/g;
/** Such as `Math.max`, which is another `max` than that of a text beside it. */
const EXPRESSION = /[^\s"'`()[\]{}<>,;]+/g;
const WORD = /[\p{L}\p{N}]+/gu;
/** Not beside a letter, where only the profile's own spelling is hidden again from the model. */
const TOKEN = RegExp(`(?<![\\p{L}\\p{N}])${PII_TOKENS.source}(?![\\p{L}\\p{N}])`, 'gu');

/**
 * Puts private values into a text for a file as they are spelled there. The code of a user called Max has `Math.max` in
 * it, which a model sees and writes only with a placeholder for the name: that would come back as `Math.Max`. What the
 * file has in several spellings keeps its placeholder. In a text for people, a changed line has the names as they are.
 */
export function spelledAsIn(file: string, text: string, redact: (text: string) => string, isForPeople = false): string {
  const replace = (result: string, inFile: RegExp, inText = inFile) => {
    const parts = [...new Set(file.match(inFile))];
    const shown: string[] = JSON.parse(redactJsonText(JSON.stringify(parts), redact));
    const spellings = Map.groupBy(parts, (_, index) => shown[index]!);
    return result.replace(inText, (part) => {
      const known = spellings.get(part);
      return known?.length === 1 ? known[0]! : part;
    });
  };
  const lines = replace(text, LINE);
  return isForPeople ? lines : replace(replace(lines, EXPRESSION), WORD, TOKEN);
}
