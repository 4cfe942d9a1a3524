import { redactJsonText, type TextPart, type ToolResult } from '../../platform/tool-base/index.ts';
import type { EntryTypes, filesystemContracts } from '../../shared/sdk/index.ts';

type ReadResult = EntryTypes<typeof filesystemContracts>['fs.read']['result'];

/** Each is as long as one call reads at most. */
const MAX_TEXTS = 20;
const LINE = /.+/g;

/** The newest texts with private values that a run has read: a model copies a file by writing what it has read. */
export class ReadTexts {
  readonly #redact: (text: string) => string;
  #texts: { text: string; shownLines: Set<string> }[] = [];

  constructor(redact: (text: string) => string) {
    this.#redact = redact;
  }

  /** Takes the answer of `fs_read`. */
  note({ content: [part] }: ToolResult): void {
    const { encoding, content: text }: ReadResult = JSON.parse((part as TextPart).text);
    if (encoding !== 'utf8') return;
    const [shown]: [string] = JSON.parse(redactJsonText(JSON.stringify([text]), this.#redact));
    if (shown === text) return;
    this.#texts = [{ text, shownLines: new Set(shown.match(LINE)) }, ...this.#texts].slice(0, MAX_TEXTS);
  }

  /**
   * The text of which this is a copy, with few changes. Any other text says nothing about it: a letter is not to have the
   * name in capitals because the résumé has it so.
   */
  originalOf(copy: string): string {
    const lines = copy.match(LINE) ?? [];
    const isOriginal = (shownLines: Set<string>) => lines.filter((it) => shownLines.has(it)).length > lines.length / 2;
    return this.#texts.find((it) => isOriginal(it.shownLines))?.text ?? '';
  }
}
