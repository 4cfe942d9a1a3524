import type { AXNode } from '../../../../../shared/web/ax-tree.ts';
import type { PageDocument } from '../page-document.ts';
import { type AxControlFact, axControlFacts } from './ax-facts.ts';
import { type Control, type ControlRole, clean } from './control.ts';
import { type DomControlFact, extractDomFacts } from './dom-facts.ts';
import type { ListedNode } from './dom-nodes.ts';

/** What a control of the accessibility tree may be in the markup. */
const COMPAT: Record<ControlRole, readonly ControlRole[]> = {
  text: ['text', 'textarea', 'contenteditable', 'combobox'],
  searchbox: ['searchbox', 'text'],
  textarea: ['textarea', 'text', 'contenteditable'],
  combobox: ['combobox', 'select', 'text'],
  select: ['select', 'combobox', 'listbox'],
  listbox: ['listbox', 'select'],
  checkbox: ['checkbox', 'switch'],
  radio: ['radio'],
  switch: ['switch', 'checkbox'],
  spinbutton: ['spinbutton', 'text'],
  slider: ['slider'],
  button: ['button', 'file', 'tab'],
  file: ['file', 'button'],
  tab: ['tab', 'button'],
  contenteditable: ['contenteditable', 'text', 'textarea'],
  unknown: [],
};
/** The shortest name that may stand for a longer one. */
const MIN_CONTAINMENT_LEN = 3;

interface PageViews {
  axNodes?: readonly AXNode[];
  page?: PageDocument | undefined;
  domNodes?: readonly ListedNode[];
}

/** Every control of the page, each once. */
export function joinPageControls({ axNodes = [], page, domNodes }: PageViews): Control[] {
  const labels = axNodes.filter(({ role, ignored }) => role?.value === 'LabelText' && !ignored);
  const shownLabels = new Set(labels.map(({ backendDOMNodeId }) => backendDOMNodeId));
  return joinControlFacts(axControlFacts(axNodes), page ? extractDomFacts(page, domNodes) : [], shownLabels);
}

/**
 * Those of the accessibility tree first, then those that only the markup has. The tree has all that people see, so the
 * rest is hidden, by whatever style. Of a checkbox or radio button that may be the box alone, and its label is pressed.
 */
function joinControlFacts(
  axFacts: readonly AxControlFact[],
  domFacts: readonly DomControlFact[],
  shownLabels: ReadonlySet<number | undefined> = new Set(),
): Control[] {
  const isShown = ({ role, labelId }: DomControlFact) =>
    (role === 'checkbox' || role === 'radio') && labelId !== undefined && shownLabels.has(labelId);
  const joined = matchFacts(
    axFacts.filter(({ frameKey }) => frameKey === 'f0'),
    domFacts,
  );
  const taken = new Set(joined.values());
  return [
    ...axFacts.map((fact) => controlOf(fact, joined.get(fact))),
    ...domFacts.filter((fact) => !taken.has(fact)).map((fact) => domOnlyControl(fact, isShown(fact))),
  ];
}

interface Folded<Fact> {
  fact: Fact;
  name: string;
}

/**
 * By the engine's own numbers where both sides have them, else by names and order. A wrong match is worse than none, so
 * whatever is not an equal name needs to be the only candidate.
 */
function matchFacts(
  axFacts: readonly AxControlFact[],
  domFacts: readonly DomControlFact[],
): Map<AxControlFact, DomControlFact> {
  const joined = new Map<AxControlFact, DomControlFact>();
  const free = new Set(domFacts.map((fact) => ({ fact, name: norm(fact.name) })));
  const join = (ax: AxControlFact, dom: Folded<DomControlFact>) => {
    joined.set(ax, dom.fact);
    free.delete(dom);
  };
  const byId = new Map([...free].map((dom) => [dom.fact.backendId, dom]));
  const isNumbered = domFacts.some(({ backendId }) => backendId !== undefined);
  for (const ax of axFacts) {
    const dom = ax.backendId === undefined ? undefined : byId.get(ax.backendId);
    if (dom) join(ax, dom);
  }

  // A file input is the real one behind a button, be it hidden or not. Anything else that is hidden is a template or a trap.
  const isAvailable = ({ role, state }: DomControlFact) => role === 'file' || (!isNumbered && !state.hidden);
  const candidates = ({ role }: AxControlFact, fits: (name: string) => boolean) =>
    [...free].filter(({ fact, name }) => fits(name) && isAvailable(fact) && COMPAT[role].includes(fact.role));
  const open = () => axFacts.filter((ax) => !joined.has(ax)).map((fact) => ({ fact, name: norm(fact.axName) }));

  for (const { fact: ax, name } of open()) {
    const [dom] = name === '' ? [] : candidates(ax, (it) => it === name);
    if (dom) join(ax, dom);
  }
  for (const { fact: ax, name } of open()) {
    const [dom, ...others] = candidates(ax, (it) => (name === '' ? it === '' : beginsAlike(name, it)));
    if (dom && others.length === 0) join(ax, dom);
  }
  const nameless = Map.groupBy(
    open().filter(({ name }) => name === ''),
    ({ fact }) => fact.role,
  );
  for (const group of nameless.values()) {
    const doms = candidates(group[0]!.fact, (it) => it === '');
    if (doms.length === group.length) group.forEach(({ fact }, at) => void join(fact, doms[at]!));
  }
  return joined;
}

function beginsAlike(a: string, b: string): boolean {
  if (Math.min(a.length, b.length) < MIN_CONTAINMENT_LEN) return false;
  return a.startsWith(b) || b.startsWith(a);
}

function norm(name: string): string {
  const text = name.toLowerCase().replace(/\s+/g, ' ');
  return text.replace(/(?<![ *✱·:])[ *✱·:]+$/, '').trimStart();
}

function controlOf(ax: AxControlFact, dom: DomControlFact | undefined): Control {
  const { frameKey } = ax;
  const id = ax.backendId ?? `ax-${ax.nodeId}`;
  const legendPath = ax.legendPath.length > 0 ? ax.legendPath : dom?.signals.legendPath;
  const richer = (dom?.options?.length ?? 0) >= (ax.options?.length ?? 0) ? dom : ax;
  const isFile = dom?.role === 'file'; // which the accessibility tree calls a button
  const isDropdown = dom?.role === 'combobox'; // which may look like a button or a text field there
  const axName = isDropdown && ax.role === 'button' ? withoutAnswer(ax.axName, dom.element.textContent) : ax.axName;
  const { hidden, ...domState } = dom?.state ?? {};
  return {
    censusId: `${frameKey}:${id}`,
    ...(ax.backendId !== undefined && { backendId: ax.backendId }),
    frameKey,
    source: dom ? 'both' : 'ax',
    role: dom && (isFile || isDropdown || ax.role === 'unknown') ? dom.role : ax.role,
    axRole: ax.axRole,
    signals: {
      ...dom?.signals,
      axName,
      ...(ax.axNameSource && { axNameSource: ax.axNameSource }),
      ...(legendPath && { legendPath }),
      ...(ax.landmark && { landmark: ax.landmark }),
      ...(ax.inDialog && { inDialog: true }),
      ...(ax.nearbyText?.length && { nearbyText: ax.nearbyText }),
    },
    state: { ...domState, ...(isFile && hidden && { hidden }), ...ax.state },
    context: 'unknown',
    ...(ax.inAxForm && { inAxForm: true }),
    ...placeOf(dom),
    ...optionsOf(richer),
  };
}

/** A button that opens a list shows the answer, which mostly becomes a part of its name. */
function withoutAnswer(name: string, answer: string): string {
  const [whole, shown] = [clean(name), clean(answer)];
  const at = whole.lastIndexOf(shown); // a "No" can also be in "Notice period"
  return at === -1 ? whole : clean(whole.slice(0, at) + whole.slice(at + shown.length)).replace(/ required$/i, '');
}

function domOnlyControl(dom: DomControlFact, isShown: boolean): Control {
  const { hidden: _, ...state } = dom.state;
  return {
    censusId: `f0:${dom.backendId ?? `dom-${dom.domOrder}`}`,
    ...(dom.backendId !== undefined && { backendId: dom.backendId }),
    frameKey: 'f0',
    source: 'dom',
    role: dom.role,
    signals: dom.signals,
    state: isShown ? state : { ...state, hidden: true },
    context: 'unknown',
    ...placeOf(dom),
    ...optionsOf(dom),
  };
}

function placeOf(dom: DomControlFact | undefined): Partial<Control> {
  if (!dom) return {};
  const { element, domOrder, formIndex, groupKey, cssHint } = dom;
  return {
    ...{ element, domOrder },
    ...(formIndex !== undefined && { domFormIndex: formIndex }),
    ...(groupKey && { groupKey }),
    ...(cssHint && { cssHint }),
  };
}

function optionsOf(fact: AxControlFact | DomControlFact | undefined): Partial<Control> {
  if (!fact?.options?.length) return {};
  return { options: fact.options, ...(fact.optionsTruncated && { optionsTruncated: true }) };
}
