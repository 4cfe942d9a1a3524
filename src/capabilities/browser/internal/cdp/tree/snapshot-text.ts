import { createLogger } from '../../../../../platform/logging/index.ts';
import { type AXNode, nameOf, roleOf, walkAXTree } from '../../../../../shared/web/ax-tree.ts';
import { ADDRESSABLE_ROLES, CONTENT_ROLES, GROUP_ROLES, INTERACTIVE_ROLES, SCAN_STRUCTURE_ROLES } from './role-sets.ts';

/** A page's accessibility tree as indented lines, such as `- textbox "Email" [required, ref=e6]: Ada`. */
export type SnapshotText = string;

export interface FormattedSnapshot {
  text: SnapshotText;
  /** The page's node behind each ref number of the text. */
  refMap: Map<number, number>;
}

export const SNAPSHOT_INDENT_UNIT = '  ';

const INTERACTIVE_MODE: ReadonlySet<string> = new Set([...INTERACTIVE_ROLES, ...SCAN_STRUCTURE_ROLES]);
const FULL_MODE: ReadonlySet<string> = new Set([...INTERACTIVE_MODE, ...CONTENT_ROLES]);

const log = createLogger('browser');

export function formatSnapshotFromAXNodes(nodes: readonly AXNode[], interactiveOnly: boolean): FormattedSnapshot {
  const written = interactiveOnly ? INTERACTIVE_MODE : FULL_MODE;
  const lines: string[] = [];
  const refMap = new Map<number, number>();
  walkAXTree(nodes, 0, (node, depth) => {
    if (!written.has(roleOf(node))) return depth;
    const attributes = [
      ...required(node),
      ...state(node, 'level'),
      ...state(node, 'expanded'),
      ...state(node, 'checked'),
      ...(getProp(node, 'disabled') === true ? ['disabled'] : []),
    ];
    if (node.backendDOMNodeId !== undefined) {
      const ref = refMap.size + 1;
      refMap.set(ref, node.backendDOMNodeId);
      attributes.push(`ref=e${ref}`);
    }
    lines.push(renderLine(node, depth, attributes));
    return depth + 1;
  });
  log.debug(
    `formatted snapshot: nodes=${nodes.length} lines=${lines.length} refs=${refMap.size} interactiveOnly=${interactiveOnly}`,
  );
  return { text: lines.join('\n'), refMap };
}

/** Only controls and the named groups around them, for readers that address controls by name. */
export function formatInteractiveSnapshot(nodes: readonly AXNode[]): SnapshotText {
  const lines: string[] = [];
  walkAXTree<Entry | null>(nodes, null, (node, above) => {
    const isControl = ADDRESSABLE_ROLES.has(roleOf(node));
    if (!isControl && !(GROUP_ROLES.has(roleOf(node)) && nameOf(node).trim())) return above;
    const entry = { node, above, depth: above ? above.depth + 1 : 0, isWritten: false };
    if (isControl) write(entry);
    return entry;
  });
  return lines.join('\n');

  /** Writes the groups around it first: a group without a control has no line. */
  function write(control: Entry): void {
    const entries: Entry[] = [];
    for (let entry: Entry | null = control; entry && !entry.isWritten; entry = entry.above) entries.push(entry);
    for (const entry of entries.reverse()) {
      const { node, depth } = entry;
      lines.push(renderLine(node, depth, [...required(node), ...state(node, 'checked'), ...state(node, 'expanded')]));
      entry.isWritten = true;
    }
  }
}

interface Entry {
  node: AXNode;
  above: Entry | null;
  depth: number;
  isWritten: boolean;
}

/** The value of the node's first property with this name; records and lists as JSON. */
export function getProp(node: AXNode, name: string): string | number | boolean | null | undefined {
  const value = node.properties?.find((property) => property.name === name)?.value?.value;
  return typeof value === 'object' && value !== null
    ? JSON.stringify(value)
    : (value as string | number | boolean | null | undefined);
}

function required(node: AXNode): string[] {
  return getProp(node, 'required') === true ? ['required'] : [];
}

function state(node: AXNode, name: string): string[] {
  const value = getProp(node, name);
  return value === undefined ? [] : [`${name}=${value}`];
}

/** Names stand as the page gives them. Readers count on this form. */
function renderLine(node: AXNode, depth: number, attributes: string[]): string {
  const list = attributes.length > 0 ? ` [${attributes.join(', ')}]` : '';
  const value = node.value?.value ? `: ${node.value.value}` : '';
  return `${SNAPSHOT_INDENT_UNIT.repeat(depth)}- ${roleOf(node)} "${nameOf(node)}"${list}${value}`;
}
