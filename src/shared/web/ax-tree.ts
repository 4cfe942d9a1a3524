/** A value of the accessibility tree, as the protocol wraps it. */
export interface AXValue {
  type: string;
  value?: unknown;
  /** Where a name comes from. */
  sources?: { type: string; attribute?: string; value?: AXValue; superseded?: boolean }[];
}

/** A node of the page's accessibility tree, as `Accessibility.getFullAXTree` gives it. */
export interface AXNode {
  /** Not unique where the trees of several frames are joined. */
  nodeId: string;
  ignored: boolean;
  role?: AXValue;
  name?: AXValue;
  value?: AXValue;
  properties?: { name: string; value: AXValue }[];
  childIds?: string[];
  backendDOMNodeId?: number;
  frameId?: string;
}

/** Native fields for dates, times and colours. No other reader of pages knows these roles of the engine's own. */
const ENGINE_FIELDS = new Set<unknown>(['Date', 'DateTime', 'InputTime', 'ColorWell']);

/** An editor made of a plain element has no role of its own. */
export const roleOf = (node: AXNode): string =>
  isPlainEditor(node) || ENGINE_FIELDS.has(node.role?.value) ? 'textbox' : textOf(node.role);
export const nameOf = (node: AXNode): string => textOf(node.name);

function isPlainEditor({ role, properties }: AXNode): boolean {
  const has = (name: string, value: unknown) => properties?.some((it) => it.name === name && it.value.value === value);
  return role?.value === 'generic' && Boolean(has('editable', 'richtext') && has('focusable', true));
}

const textOf = (value?: AXValue): string => String(value?.value ?? '');

/**
 * Visits each node once, parents first and siblings in order. A visit is handed what the visit of the nearest parent
 * returned, at a root `top`; nodes that the tree ignores are passed over. Pages nest as deep as they like, so nothing
 * here recurses.
 */
export function walkAXTree<T>(nodes: readonly AXNode[], top: T, visit: (node: AXNode, above: T) => T): void {
  const byId = new Map<string, AXNode>();
  const childIds = new Set<string>();
  for (const node of nodes) {
    byId.set(node.nodeId, node);
    for (const id of node.childIds ?? []) childIds.add(id);
  }
  const roots = nodes.filter(({ nodeId }) => !childIds.has(nodeId));
  const waiting = roots.map((node) => ({ node, above: top })).reverse();
  const seen = new Set<string>();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, above } = next;
    if (seen.has(node.nodeId)) continue; // ids that several frames use can form a circle
    seen.add(node.nodeId);
    const below = node.ignored ? above : visit(node, above);
    for (const id of node.childIds?.toReversed() ?? []) {
      const child = byId.get(id);
      if (child) waiting.push({ node: child, above: below });
    }
  }
}
