import { redactJsonText } from '../../platform/tool-base/index.ts';

const LINE = /.+/g;
/** Such as `Math.max`. A word alone may be the name of a person, new in the file. */
const EXPRESSION = /[\p{L}\p{N}]*[^\s"'`()[\]{}<>,;\p{L}\p{N}][^\s"'`()[\]{}<>,;]*/gu;

/**
 * Puts private values into a text for a file as they are spelled there. The code of a user called Max has `Math.max` in
 * it, which a model sees and writes only with a placeholder for the name: that would come back as `Math.Max`. What the
 * file has in several spellings keeps its placeholder.
 */
export function spelledAsIn(file: string, text: string, redact: (text: string) => string): string {
  const replace = (result: string, pattern: RegExp) => {
    const parts = [...new Set(file.match(pattern))];
    const shown: string[] = JSON.parse(redactJsonText(JSON.stringify(parts), redact));
    const spellings = Map.groupBy(parts, (_, index) => shown[index]!);
    return result.replace(pattern, (part) => {
      const known = spellings.get(part);
      return known?.length === 1 ? known[0]! : part;
    });
  };
  return replace(replace(text, LINE), EXPRESSION);
}
