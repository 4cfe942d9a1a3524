/** A control in the text of a snapshot. */
export interface InteractiveElement {
  line: string;
  /** Such as "@e5". */
  refId: string;
  /** Its role and name. Lines of different controls may have the same. */
  normalized: string;
  kind: 'radio' | 'checkbox' | 'other';
}

/** A field of a form: one control, or a run of radio buttons or checkboxes that answer one question. */
export interface ElementWithContext {
  elements: InteractiveElement[];
  /** What stands above a run, or "". */
  question: string;
}

const FORM_PREFIXES = [
  'textbox ',
  'textarea ',
  'combobox ',
  'radio ',
  'checkbox ',
  'button ',
  'listbox ',
  'spinbutton ',
];
const UTILITY_BUTTON_MARKERS = ['toggle', 'locate', 'remove', 'delete', 'clear', 'country code'];
const GAP_BOUNDARY_PREFIXES = [
  'heading ',
  'textbox ',
  'textarea ',
  'combobox ',
  'button ',
  'listbox ',
  'spinbutton ',
  'searchbox ',
];
const GAP_SCAFFOLD_PREFIXES = [
  'generic',
  'list',
  'labeltext',
  'inlinetextbox',
  'image',
  'paragraph',
  'svgroot',
  'link ',
];
const QUESTION_PREFIXES = ['statictext "', 'heading "', 'group "', 'radiogroup "'];
const LIST_PREFIXES = ['list', 'strong'];
const LIST_END_PREFIXES = [
  'heading ',
  'labeltext',
  'radio ',
  'checkbox ',
  'textbox ',
  'textarea ',
  'combobox ',
  'button ',
];

/** In the order of the lines. Buttons that only serve another control are none. */
export function parseInteractiveElements(snapshot: string): InteractiveElement[] {
  return parseElements(snapshot, FORM_PREFIXES).filter(({ line }) => !isUtilityButton(line));
}

/** Those whose lines begin so. */
export function parseElements(snapshot: string, prefixes: readonly string[]): InteractiveElement[] {
  return snapshot.split('\n').flatMap((line) => {
    const text = contentOf(line);
    const refId = refOf(line);
    if (!refId || !startsWith(text, prefixes)) return [];
    const kind = text.startsWith('radio ') ? 'radio' : text.startsWith('checkbox ') ? 'checkbox' : 'other';
    return { line: line.trim(), refId, normalized: keyOf(line), kind };
  });
}

/** Whether it seems to serve only another control. A word of these can also be part of a name. */
export function isUtilityButton(line: string): boolean {
  const text = contentOf(line);
  return text.startsWith('button ') && UTILITY_BUTTON_MARKERS.some((marker) => text.includes(marker));
}

/** The name in a line. One that has a quotation mark of its own is cut there. */
export function extractQuotedLabel(line: string): string | null {
  return /^[^"]*"([^"]+)"/.exec(withoutDash(line))?.[1] ?? null;
}

/** `fullSnapshot`: the same page with all that it shows. */
export function groupAndExtractContext(
  elements: readonly InteractiveElement[],
  fullSnapshot: string,
): ElementWithContext[] {
  const page = new SnapshotLines(fullSnapshot);
  const placed = elements.map((element) => ({ element, at: page.placeNext(element.normalized) }));
  return questionsIn(placed, page).map((run) => {
    const elements = run.map(({ element }) => element);
    return { elements, question: elements.length > 1 ? page.questionAbove(run[0]!.at, elements) : '' };
  });
}

interface Placed {
  element: InteractiveElement;
  /** Its line in the full snapshot. */
  at: number | undefined;
}

function questionsIn(placed: readonly Placed[], page: SnapshotLines): Placed[][] {
  const questions: Placed[][] = [];
  for (const next of placed) {
    const last = questions.at(-1)?.at(-1);
    const isSameRun = last && next.element.kind !== 'other' && last.element.kind === next.element.kind;
    if (isSameRun && !page.isParted(last, next)) questions.at(-1)!.push(next);
    else questions.push([next]);
  }
  return questions;
}

class SnapshotLines {
  readonly #lines: string[];
  readonly #texts: string[];
  /** Where each key stands that is still to be placed. */
  readonly #places = new Map<string, number[]>();

  constructor(snapshot: string) {
    this.#lines = snapshot.split('\n');
    this.#texts = this.#lines.map(contentOf);
    for (const [at, line] of this.#lines.entries()) {
      const places = this.#places.get(keyOf(line));
      if (places) places.push(at);
      else this.#places.set(keyOf(line), [at]);
    }
  }

  placeNext(key: string): number | undefined {
    return this.#places.get(key)?.shift();
  }

  /** Whether another question begins between the two options. */
  isParted({ element, at }: Placed, next: Placed): boolean {
    if (at === undefined || next.at === undefined) return false;
    const options = [element, next.element].map(({ line }) => foldLabel(extractQuotedLabel(line) ?? ''));
    for (let between = at + 1; between < next.at; between++) {
      const text = this.#texts[between]!;
      if (startsWith(text, GAP_BOUNDARY_PREFIXES)) return true;
      if (text.startsWith('statictext')) {
        const label = foldLabel(extractQuotedLabel(text) ?? '');
        const isEcho = options.some((option) => option.includes(label));
        if (label.length > 1 && !isEcho) return true; // a single character marks a required field
      } else if (!startsWith(text, GAP_SCAFFOLD_PREFIXES) && extractQuotedLabel(text)) return true;
    }
    return false;
  }

  /** The nearest text that can be a question, unless another group of options stands in between. */
  questionAbove(start = 0, options: readonly InteractiveElement[]): string {
    const isInList = this.#listInteriors(start);
    const captions = options.map(({ line }) => foldLabel(extractQuotedLabel(line) ?? ''));
    for (let at = start - 1; at >= 0; at--) {
      const text = this.#texts[at]!;
      if (startsWith(text, ['radio ', 'checkbox '])) return '';
      if (isInList[at] || !startsWith(text, QUESTION_PREFIXES)) continue;
      const question = extractQuotedLabel(this.#lines[at]!)?.trim() ?? '';
      const folded = foldLabel(question);
      if (folded.length > 1 && !captions.includes(folded)) return question; // neither a mark nor an option
    }
    return '';
  }

  #listInteriors(end: number): boolean[] {
    let isOpen = false;
    return this.#texts.slice(0, end).map((text) => {
      if (startsWith(text, LIST_PREFIXES)) isOpen = true;
      else if (startsWith(text, LIST_END_PREFIXES)) isOpen = false;
      return isOpen;
    });
  }
}

function startsWith(text: string, prefixes: readonly string[]): boolean {
  return prefixes.some((prefix) => text.startsWith(prefix));
}

function withoutDash(line: string): string {
  return line.trim().replace(/^-\s*/, '');
}

/** For comparisons. */
function contentOf(line: string): string {
  return withoutDash(line).toLowerCase();
}

function keyOf(line: string): string {
  return withoutDash(line).split('[', 1)[0]!.trim();
}

function refOf(line: string): string | null {
  const ref = /ref=([^\], ]*)/.exec(line)?.[1];
  return ref === undefined ? null : `@${ref}`;
}

function foldLabel(label: string): string {
  return label.replace(/[*✱]/g, '').replace(/\s+/g, ' ').trim().toLowerCase();
}
