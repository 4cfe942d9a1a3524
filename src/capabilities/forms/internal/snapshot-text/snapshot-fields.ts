import { createLogger } from '../../../../platform/logging/index.ts';
import { parseTree, type TreeNode } from './snapshot-tree.ts';

/** A field of a form as the page's accessibility listing shows it. */
export interface SnapshotElement {
  role: 'text' | 'textarea' | 'select' | 'radio' | 'checkbox' | 'file';
  /** Its caption, without the mark of a required field. */
  name: string;
  /** Of a group, the first option's. Empty when there is none. */
  refId: string;
  required: boolean;
  value?: string;
  options?: string[];
}

const SECTION_HEADER_MIN_LEN = 4;
const SECTION_HEADER_MAX_LEN = 40;
const MIN_RADIOS_FOR_GROUP = 2;
const PLACEHOLDER_MAX_LEN = 30;
const PLACEHOLDER_LABELS = [
  'start typing...',
  'type here...',
  'type your response',
  'select...',
  'choose...',
  'click here',
];

const log = createLogger('parser');

export function scanSnapshotToFields(snapshot: string): SnapshotElement[] {
  const roots = parseTree(snapshot);
  const fields = extractFieldsFromTree(roots);
  log.debug(`snapshot fields: ${roots.length} root(s), ${fields.length} field(s)`);
  return fields;
}

/**
 * A control without a name of its own is called after the texts before it: `pending` collects them until a control or
 * the end of a section uses them up.
 */
function extractFieldsFromTree(nodes: TreeNode[], pending = ''): SnapshotElement[] {
  const fields: SnapshotElement[] = [];
  for (const node of nodes) {
    const { role, name, children } = node;
    switch (role) {
      case 'text':
      case 'StaticText':
        if (!name || isPlaceholder(name)) break;
        if (isSectionHeader(name)) pending = '';
        else pending = role === 'text' ? name : pending + name;
        break;

      case 'textbox':
      case 'textarea':
      case 'combobox':
      case 'listbox':
      case 'select':
        fields.push(...controlField(node, pending));
        pending = '';
        break;

      case 'group':
      case 'radiogroup': {
        const field = groupField(node, pending);
        fields.push(...(field ? [field] : extractFieldsFromTree(children)));
        pending = '';
        break;
      }

      case 'listitem': {
        const options = findNestedList(node)?.children.flatMap(collectControls) ?? [];
        const field = choiceField(options, findFirstTextChild(node));
        fields.push(...(field ? [field] : extractFieldsFromTree(children)));
        pending = '';
        break;
      }

      case 'LabelText': {
        const label = collectStaticTextLabel(node);
        const hasLabel = label !== '' && !isPlaceholder(label);
        // Its own texts are in the label already.
        const inside = hasLabel
          ? extractFieldsFromTree(
              children.filter((child) => !isText(child)),
              label,
            )
          : extractFieldsFromTree(children);
        fields.push(...inside);
        if (hasLabel) pending = inside.length > 0 ? '' : label;
        break;
      }

      case 'tabpanel':
      case 'main':
      case 'document':
      case 'list':
      case 'banner':
      case 'contentinfo':
      case 'navigation':
        fields.push(...extractFieldsFromTree(children));
        break;

      case 'paragraph':
      case 'separator':
        pending = '';
        break;

      case 'InlineTextBox':
      case 'heading':
      case 'button':
      case 'checkbox':
      case 'radio':
        break;

      default:
        if (children.length === 0) break;
        fields.push(...extractFieldsFromTree(children, pending));
        pending = '';
    }
  }
  return fields;
}

// ---- Fields

/** Nothing when no text tells what the control is for. */
function controlField(node: TreeNode, pending: string): SnapshotElement[] {
  const caption = node.name && !isPlaceholder(node.name) ? node.name : pending;
  if (!caption.trim()) return [];
  const isRequired = hasRequiredMark(pending) || hasRequiredMark(caption);
  if (node.role === 'textbox' || node.role === 'textarea') {
    const value = node.value ?? node.children.find((it) => isText(it) && it.name)?.name;
    return [toField(node.role === 'textarea' ? 'textarea' : 'text', caption, { refId: node.refId, value, isRequired })];
  }
  const options = node.children.filter(({ role, name }) => role === 'option' && name);
  const value = node.value ?? options.find((option) => isSet(option, 'selected'))?.name;
  return [toField('select', caption, { refId: node.refId, value, isRequired, options: namesOf(options) })];
}

function groupField(group: TreeNode, pending: string): SnapshotElement | undefined {
  const ownCaption = group.name || findFirstTextChild(group);
  const caption = ownCaption.trim() ? ownCaption : pending;
  const choice = choiceField(collectControls(group), caption);
  if (choice || !caption.trim()) return choice;

  const buttons = group.children.filter(({ role }) => role === 'button');
  const upload = buttons.find(({ name }) => /attach|upload|^choose (a )?file/i.test(name));
  const hasFileButton = upload !== undefined || buttons.some(({ name }) => /(remove|delete) file/i.test(name));
  const asksForFile = /resume|cover letter|\bcv\b/i.test(ownCaption);
  if (!hasFileButton && !asksForFile) return undefined;
  log.debug(`file field: by button=${hasFileButton}, by caption=${asksForFile}`);
  return toField('file', caption, { refId: upload?.refId });
}

/** One question whose answers are radio buttons or checkboxes. A radio button alone asks nothing. */
function choiceField(controls: TreeNode[], caption: string): SnapshotElement | undefined {
  const refId = (options: TreeNode[]) => options.find((option) => option.refId)?.refId;
  const isChecked = (option: TreeNode) => isSet(option, 'checked');
  const radios = controls.filter(({ role }) => role === 'radio');
  if (radios.length >= MIN_RADIOS_FOR_GROUP) {
    const value = radios.find(isChecked)?.name;
    return toField('radio', caption, { refId: refId(radios), value, options: namesOf(radios) });
  }
  const boxes = controls.filter(({ role }) => role === 'checkbox');
  if (boxes.length === 0) return undefined;
  const value = namesOf(boxes.filter(isChecked)).join(', ');
  const options = namesOf(boxes);
  return toField('checkbox', caption, { refId: refId(boxes), value, options: options.length > 1 ? options : [] });
}

function toField(
  role: SnapshotElement['role'],
  caption: string,
  rest: { refId?: string; value?: string; options?: string[]; isRequired?: boolean },
): SnapshotElement {
  const { refId = '', value, options = [], isRequired = hasRequiredMark(caption) } = rest;
  return {
    role,
    name: caption.replace(/(?<![\s*✱·])[\s*✱·]+$/, '').trim(),
    refId,
    required: isRequired,
    ...(value && { value }),
    ...(options.length > 0 && { options }),
  };
}

// ---- Captions

function isPlaceholder(text: string): boolean {
  return PLACEHOLDER_LABELS.includes(text.toLowerCase()) || (text.endsWith('...') && text.length < PLACEHOLDER_MAX_LEN);
}

function isSectionHeader(text: string): boolean {
  const { length } = text.trim();
  return length >= SECTION_HEADER_MIN_LEN && length < SECTION_HEADER_MAX_LEN && !/\p{Ll}/u.test(text);
}

function hasRequiredMark(caption: string): boolean {
  return /[*✱]/.test(caption);
}

function findFirstTextChild({ children }: TreeNode): string {
  for (const child of children) {
    if (isText(child) && child.name.trim()) return child.name;
    const inner = ['generic', 'LabelText', 'strong'].includes(child.role) ? findFirstTextChild(child) : '';
    if (inner) return inner;
  }
  return '';
}

function collectStaticTextLabel({ children }: TreeNode): string {
  return children
    .map((child) => {
      if (isText(child)) return child.name;
      return child.role === 'generic' || child.role === 'strong' ? collectStaticTextLabel(child) : '';
    })
    .join('');
}

// ---- Nodes

const isText = ({ role }: TreeNode) => role === 'text' || role === 'StaticText';
const isChoice = ({ role }: TreeNode) => role === 'radio' || role === 'checkbox';
const isWrapper = ({ role }: TreeNode) => role === 'generic' || role === 'LabelText';
const isSet = ({ properties }: TreeNode, state: string) => properties[state] === '' || properties[state] === 'true';
const namesOf = (nodes: TreeNode[]) => nodes.map(({ name }) => name).filter((name) => name !== '');

function collectControls({ children }: TreeNode): TreeNode[] {
  return children.flatMap((child) => {
    if (isChoice(child)) return [child];
    return isWrapper(child) ? collectControls(child) : [];
  });
}

/** The first list whose items hold radio buttons or checkboxes. */
function findNestedList({ children }: TreeNode): TreeNode | undefined {
  const holdsChoice = (node: TreeNode): boolean => node.children.some((child) => isChoice(child) || holdsChoice(child));
  for (const child of children) {
    if (child.role === 'list' && child.children.some(holdsChoice)) return child;
    const inner = isWrapper(child) ? findNestedList(child) : undefined;
    if (inner) return inner;
  }
  return undefined;
}
