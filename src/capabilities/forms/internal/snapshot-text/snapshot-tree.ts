import { createLogger } from '../../../../platform/logging/index.ts';

/** One line of a page's accessibility listing, with the lines nested under it. */
export interface TreeNode {
  role: string;
  name: string;
  /** For example `@e18`. */
  refId?: string;
  indent: number;
  children: TreeNode[];
  /** What stands in brackets. A word alone has an empty value. */
  properties: Record<string, string>;
  value?: string;
}

const log = createLogger('parser');

/**
 * Reads the browser's lines, `- textbox "Email" [required, ref=e6]: Ada`, and those of a terser form with texts as
 * `- text: Email` and facts as `- /url: …`. Lines that are neither are left out.
 */
export function parseTree(snapshot: string): TreeNode[] {
  const lines = snapshot.split('\n').filter((line) => /^\s*-( |\s*$)/.test(line));
  const roots = lines.length > 0 ? buildTreeRecursive(lines.map(parseLine).reverse()) : [];
  log.debug(`snapshot tree: ${lines.length} line(s), ${roots.length} root(s)`);
  return roots;
}

/** Takes the nodes of one level, and what is nested under them, from the end of the list. */
function buildTreeRecursive(left: TreeNode[]): TreeNode[] {
  const level: TreeNode[] = [];
  const { indent } = left.at(-1)!;
  while (left.length > 0 && left.at(-1)!.indent >= indent) {
    const node = left.pop()!;
    if (node.indent > indent) {
      log.trace(`snapshot tree: a line indented by ${node.indent} belongs to no other`);
      continue;
    }
    if (left.length > 0 && left.at(-1)!.indent > indent) node.children = buildTreeRecursive(left);
    level.push(node);
  }
  return level;
}

function parseLine(line: string): TreeNode {
  const indent = line.search(/\S/);
  const text = line.trim().replace(/^-\s*/, '');
  const role = /^[^\s":[]*/.exec(text)![0];
  const rest = text.slice(role.length).trim();
  const node: TreeNode = { role, name: '', indent, children: [], properties: {} };

  const content = rest.replace(/^:\s*/, '');
  if (role === 'text' && rest.startsWith(':')) return { ...node, name: content.replace(/^"(.*)"$/s, '$1') };
  if (role.startsWith('/')) return { ...node, name: content };
  if (rest.startsWith(':') && !rest.includes('"') && !rest.includes('[ref=')) return { ...node, name: content };
  return { ...node, ...parseElement(rest) };
}

/** `"Email" [required, ref=e6]: Ada`, each part optional. */
function parseElement(text: string): Pick<TreeNode, 'name' | 'refId' | 'properties' | 'value'> {
  const name = /^[^"]*"([^"]*)"/.exec(text);
  const nameEnd = name?.[0].length ?? 0;
  const value = /\]\s*:(.*)$/s.exec(text.slice(nameEnd)); // may hold brackets itself
  const brackets = value ? text.slice(0, nameEnd + value.index + 1) : text;

  const properties: TreeNode['properties'] = {};
  for (const attribute of brackets.split(']').slice(0, -1).flatMap(attributesBefore)) {
    const [key = '', ...rest] = attribute.split('=');
    properties[key] = rest.join('=');
  }
  const { ref, ...others } = properties;
  return {
    name: name?.[1] ?? '',
    ...(ref && { refId: `@${ref}` }),
    properties: others,
    ...(value?.[1]?.trim() && { value: value[1].trim() }),
  };
}

/** The text ends where a bracket closes. */
function attributesBefore(text: string): string[] {
  const start = text.indexOf('[');
  if (start < 0) return [];
  return text
    .slice(start + 1)
    .split(',')
    .map((part) => part.trim())
    .filter((part) => part !== '');
}
