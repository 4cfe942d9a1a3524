import type { CapEntries } from '../../../shared/sdk/index.ts';
import { id, invalid, list, matching, object, text } from './google-response.ts';

type Json = Record<string, unknown>;
type Document = CapEntries['docs.getDocument']['result'];

const MAX_TABS = 64;
const MAX_NODES = 10_000;
const MAX_DEPTH = 20;
const MAX_TEXT = 131_072;
const MAX_RUN = 1_048_576;
const MAX_TITLE = 4_096;

/** The plain text of a document, tab by tab. What is beyond the limits is left out and said. */
export function readDocument(document: Json, documentId: string): Document {
  if (id(document.documentId) !== documentId) throw invalid();
  const tabs = list(document.tabs, MAX_NODES);
  if (tabs.length === 0) throw invalid();
  const title = text(document.title, MAX_TITLE);
  const reader = new DocumentReader();
  reader.readTabs(tabs);
  return { id: documentId, title, tabs: reader.tabs, truncated: reader.isTruncated };
}

interface Nested {
  value: unknown;
  depth: number;
}

class DocumentReader {
  readonly tabs: Document['tabs'] = [];
  isTruncated = false;
  #nodes = 0;
  #textLeft = MAX_TEXT;

  /** A tab comes before its own tabs, and those before its neighbour. */
  readTabs(tabs: unknown[]): void {
    const open = stack(tabs, 0);
    for (let next = open.pop(); next; next = open.pop()) {
      if (this.tabs.length === MAX_TABS || !this.#count()) {
        this.isTruncated = true;
        return;
      }
      if (next.depth > MAX_DEPTH) {
        this.isTruncated = true;
        continue;
      }
      const tab = object(next.value);
      this.#readTab(tab);
      open.push(...stack(list(tab.childTabs, MAX_NODES), next.depth + 1));
    }
  }

  #readTab(tab: Json): void {
    const { tabId, title } = object(tab.tabProperties);
    const tabName = matching(tabId, /^[\w.-]{1,256}$/);
    if (this.tabs.some((it) => it.id === tabName)) throw invalid();
    const body = object(object(tab.documentTab).body);
    const content = this.#readContent(list(body.content, MAX_NODES));
    this.tabs.push({ id: tabName, title: text(title, MAX_TITLE), text: content });
  }

  #readContent(content: unknown[]): string {
    const open = stack(content, 0);
    let read = '';
    for (let next = open.pop(); next; next = open.pop()) {
      if (!this.#count()) {
        this.isTruncated = true;
        break;
      }
      if (next.depth > MAX_DEPTH) {
        this.isTruncated = true;
        continue;
      }
      const { paragraph, table, tableOfContents } = object(next.value);
      if (paragraph !== undefined) read += this.#readParagraph(object(paragraph));
      else if (table !== undefined) open.push(...stack(this.#cellsOf(object(table)), next.depth + 1));
      else if (tableOfContents !== undefined) {
        open.push(...stack(list(object(tableOfContents).content, MAX_NODES), next.depth + 1));
      }
    }
    return read;
  }

  #readParagraph({ elements }: Json): string {
    let read = '';
    for (const element of list(elements, MAX_NODES)) {
      if (!this.#count()) {
        this.isTruncated = true;
        break;
      }
      const { textRun, ...chips } = object(element);
      if (textRun !== undefined) read += this.#take(text(object(textRun).content, MAX_RUN));
      else read += this.#take(chipText(chips));
    }
    return read;
  }

  #cellsOf({ tableRows }: Json): unknown[] {
    const content: unknown[] = [];
    for (const row of list(tableRows, MAX_NODES)) {
      for (const cell of list(object(row).tableCells, MAX_NODES)) {
        for (const element of list(object(cell).content, MAX_NODES)) {
          if (content.length === MAX_NODES) {
            this.isTruncated = true;
            return content;
          }
          content.push(element);
        }
      }
    }
    return content;
  }

  /** As much as there is room for; a character of two halves stays whole. */
  #take(run: string): string {
    let piece = run.slice(0, this.#textLeft);
    if (piece.length < run.length) {
      this.isTruncated = true;
      if (/[\uD800-\uDBFF]$/.test(piece)) piece = piece.slice(0, -1);
    }
    this.#textLeft -= piece.length;
    return piece;
  }

  /** False once there are too many. */
  #count(): boolean {
    this.#nodes += 1;
    return this.#nodes <= MAX_NODES;
  }
}

/** So that the first comes off first. */
function stack(values: unknown[], depth: number): Nested[] {
  return values.map((value) => ({ value, depth })).reverse();
}

/** What the document shows for a date, a person or a file that was put in as such. */
function chipText({ dateElement, person, richLink }: Json): string {
  const shown =
    (dateElement && properties(dateElement, 'dateElementProperties').displayText) ||
    (person && (properties(person, 'personProperties').name ?? properties(person, 'personProperties').email)) ||
    (richLink && properties(richLink, 'richLinkProperties').title);
  return shown ? text(shown, MAX_RUN) : '';
}

function properties(chip: unknown, name: string): Json {
  return object(object(chip)[name] ?? {});
}
