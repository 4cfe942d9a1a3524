import { type AXNode, nameOf, roleOf, walkAXTree } from '../../../../../shared/web/ax-tree.ts';
import { type ControlRole, type ControlState, clean, OPTIONS_CAP, PLACEHOLDER_OPTION } from './control.ts';

/** A control of the accessibility tree. */
export interface AxControlFact {
  nodeId: string;
  backendId?: number;
  /** "f0" is the page itself, and each frame has the next number. */
  frameKey: string;
  axRole: string;
  role: ControlRole;
  axName: string;
  axNameSource?: string;
  /** The names of the groups around it, outermost first. */
  legendPath: readonly string[];
  landmark?: string;
  inDialog: boolean;
  inAxForm: boolean;
  state: ControlState;
  options?: string[];
  optionsTruncated?: true;
  /** Up to three texts before it, the nearest last. */
  nearbyText?: string[];
}

const NEARBY_WINDOW = 3;
const NEARBY_MAX_LEN = 80;

const CONTROL_ROLES = new Set([
  'textbox',
  'searchbox',
  'combobox',
  'listbox',
  'checkbox',
  'radio',
  'switch',
  'spinbutton',
  'slider',
  'button',
  'tab', // the parts of a switch between choices are often tabs
]);
const CHOICE_ROLES = new Set(['option', 'menuitem', 'menuitemradio', 'menuitemcheckbox', 'listboxoption']);
const GROUPING_ROLES = new Set(['group', 'radiogroup', 'form', 'fieldset']);
const LANDMARK_ROLES = new Set(['banner', 'navigation', 'contentinfo', 'search', 'complementary', 'main']);
const DIALOG_ROLES = new Set(['dialog', 'alertdialog']);
const TEXTUAL_ROLES = new Set(['StaticText', 'LabelText', 'heading', 'legend']);

/** Several of these may answer one question. */
const OPTION_ROLES: ControlRole[] = ['checkbox', 'radio', 'switch', 'button', 'tab'];

interface Surroundings {
  frameKey: string;
  legendPath: readonly string[];
  landmark?: string;
  inDialog: boolean;
  inAxForm: boolean;
  /** What is in a control is a part of it, never a control or a text of its own. */
  control?: AxControlFact;
}

const NOTHING_AROUND: Surroundings = { frameKey: 'f0', legendPath: [], inDialog: false, inAxForm: false };

/** The controls in the order of the tree, which begins with the page itself. */
export function axControlFacts(nodes: readonly AXNode[]): AxControlFact[] {
  const facts: AxControlFact[] = [];
  const texts = new RecentTexts();
  const frames = [nodes[0]?.frameId];
  const roles = new Map(nodes.map(({ nodeId, role }) => [nodeId, role?.value]));
  const isNativeSelect = ({ childIds = [] }: AXNode) => childIds.some((id) => roles.get(id) === 'MenuListPopup');

  walkAXTree(nodes, NOTHING_AROUND, (node, above) => {
    const role = roleOf(node);
    // The engine names a frame only at its root.
    const around = node.frameId === undefined ? above : { ...above, frameKey: `f${numberIn(frames, node.frameId)}` };
    if (around.control) {
      if (CHOICE_ROLES.has(role)) addOption(around.control, nameOf(node));
      return around;
    }
    if (TEXTUAL_ROLES.has(role)) texts.add(nameOf(node));
    if (!CONTROL_ROLES.has(role)) return surroundingsIn(node, role, around);
    const control = factOf(node, normalizeRole(node, isNativeSelect(node)), around);
    const nearbyText = texts.before(control);
    facts.push(nearbyText.length > 0 ? Object.assign(control, { nearbyText }) : control);
    return { ...around, control };
  });
  return facts;
}

function numberIn(frames: (string | undefined)[], frameId: string): number {
  const known = frames.indexOf(frameId);
  return known === -1 ? frames.push(frameId) - 1 : known;
}

function normalizeRole(node: AXNode, hasMenuListPopup: boolean): ControlRole {
  const role = roleOf(node);
  if (role === 'combobox') return hasMenuListPopup ? 'select' : 'combobox';
  if (role !== 'textbox') return CONTROL_ROLES.has(role) ? (role as ControlRole) : 'unknown';
  // An editor made of a plain element takes several lines, too.
  return propertyOf(node, 'multiline') === true || node.role?.value === 'generic' ? 'textarea' : 'text';
}

function surroundingsIn(node: AXNode, role: string, above: Surroundings): Surroundings {
  if (GROUPING_ROLES.has(role)) {
    const name = nameOf(node).trim();
    const legendPath = name === '' ? above.legendPath : [...above.legendPath, name];
    return { ...above, legendPath, inAxForm: above.inAxForm || role === 'form' };
  }
  if (LANDMARK_ROLES.has(role)) return { ...above, landmark: role };
  return DIALOG_ROLES.has(role) ? { ...above, inDialog: true } : above;
}

function factOf(node: AXNode, role: ControlRole, around: Surroundings): AxControlFact {
  const axName = nameOf(node);
  const axNameSource = nameSourceOf(node);
  return {
    ...around,
    nodeId: node.nodeId,
    ...(node.backendDOMNodeId !== undefined && { backendId: node.backendDOMNodeId }),
    axRole: String(node.role?.value),
    role,
    axName,
    ...(axNameSource && { axNameSource }),
    state: stateOf(node),
  };
}

function stateOf(node: AXNode): ControlState {
  const state: ControlState = {};
  for (const name of ['required', 'disabled', 'readonly', 'focusable', 'multiline'] as const) {
    if (propertyOf(node, name) === true) state[name] = true;
  }
  if (isTrue(propertyOf(node, 'invalid'))) state.invalid = true;
  const checked = propertyOf(node, 'checked');
  if (checked !== undefined) state.checked = checked === 'mixed' ? checked : isTrue(checked);
  const expanded = propertyOf(node, 'expanded');
  if (expanded !== undefined) state.expanded = expanded === true;
  const hasPopup = propertyOf(node, 'hasPopup');
  if (typeof hasPopup === 'string' && hasPopup !== 'false') state.hasPopup = hasPopup;
  return state;
}

function propertyOf({ properties }: AXNode, name: string): unknown {
  return properties?.find((it) => it.name === name)?.value.value;
}

function isTrue(value: unknown): boolean {
  return value === true || value === 'true';
}

/** The engine also lists the sources that gave nothing. */
function nameSourceOf({ name }: AXNode): string | undefined {
  const source = name?.sources?.find((it) => it.value && !it.superseded);
  return source?.attribute ?? source?.type;
}

function addOption(control: AxControlFact, name: string): void {
  const text = name.trim();
  if (!/^(combobox|listbox)$/.test(control.axRole) || text === '' || PLACEHOLDER_OPTION.test(text)) return;
  control.options ??= [];
  if (control.options.includes(text)) return;
  if (control.options.length < OPTIONS_CAP) control.options.push(text);
  else control.optionsTruncated = true;
}

/** What the page says before a control, without the labels of others. A question stands before all of its options. */
class RecentTexts {
  #question: string[] = [];
  #next: string[] = [];
  #label = '';

  add(name: string): void {
    const text = clean(name).slice(0, NEARBY_MAX_LEN);
    if (!/[\p{L}\p{N}]/u.test(text) || text === this.#next.at(-1) || text === this.#label) return;
    this.#next = [...this.#next, text].slice(-NEARBY_WINDOW);
  }

  before({ axName, role }: AxControlFact): string[] {
    this.#label = clean(axName).slice(0, NEARBY_MAX_LEN);
    const texts = this.#next.filter((text) => text !== this.#label);
    this.#next = [];
    const question = texts.length === 0 ? this.#question : texts;
    this.#question = OPTION_ROLES.includes(role) ? question : [];
    return question;
  }
}
