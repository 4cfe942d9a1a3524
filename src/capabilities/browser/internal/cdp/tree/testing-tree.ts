import type { AXNode } from '../../../../../shared/web/ax-tree.ts';

interface Branch {
  role: string;
  name?: string;
  ignored?: boolean;
  value?: unknown;
  /** By name. */
  properties?: Record<string, unknown>;
  /** Whether a node of the page is behind it. */
  isInPage?: boolean;
  children?: Branch[];
}

/** The nodes as the engine would list them. Their backend ids count from 101. */
export function axNodes(...branches: Branch[]): AXNode[] {
  const nodes: AXNode[] = [];
  const add = ({ role, name, ignored = false, value, properties = {}, isInPage = true, children = [] }: Branch) => {
    const node: AXNode = {
      nodeId: String(nodes.length + 1),
      ignored,
      role: { type: 'role', value: role },
      ...(name !== undefined && { name: { type: 'computedString', value: name } }),
      ...(value !== undefined && { value: { type: 'string', value } }),
      properties: Object.entries(properties).map(([name, value]) => ({ name, value: { type: 'any', value } })),
      ...(isInPage && { backendDOMNodeId: nodes.length + 101 }),
    };
    nodes.push(node);
    node.childIds = children.map(add);
    return node.nodeId;
  };
  branches.forEach(add);
  return nodes;
}
