import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { type AXNode, nameOf, roleOf, walkAXTree } from '../../../../../shared/web/ax-tree.ts';
import { ADDRESSABLE_ROLES, GROUP_ROLES } from './role-sets.ts';

/** A control that can be addressed by its name, or by the name of a group around it. */
export interface AddressEntry {
  backendId: number;
  role: string;
  name: string;
  /** Names of the groups around it, outermost first. */
  groupPath: readonly string[];
}

const NAMES_LIMIT = 12;

/** The page's controls in the order of the tree. */
export function indexAddressableNodes(nodes: readonly AXNode[]): AddressEntry[] {
  const entries: AddressEntry[] = [];
  walkAXTree<readonly string[]>(nodes, [], (node, groupPath) => {
    const role = roleOf(node);
    const name = nameOf(node);
    if (ADDRESSABLE_ROLES.has(role) && node.backendDOMNodeId !== undefined) {
      entries.push({ backendId: node.backendDOMNodeId, role, name, groupPath });
    }
    return GROUP_ROLES.has(role) && name.trim() ? [...groupPath, name] : groupPath;
  });
  return entries;
}

/** The one control that the name means, or why there is none. It never guesses. */
export function resolveAddress(
  entries: readonly AddressEntry[],
  name: string,
  roles: readonly string[],
): { backendId: number } | { error: string } {
  const { candidates, byName, byGroup } = findMatches(entries, name, roles);
  const matches = byName.length > 0 ? byName : byGroup;
  if (matches.length === 1) return { backendId: matches[0]!.backendId };

  const [kind, asked] = [roles.join('/'), JSON.stringify(name)];
  if (byName.length > 0) {
    const groups = byName.map(({ groupPath }) => groupPath.at(-1) ?? '(no group)');
    return {
      error: `ambiguous: ${byName.length} ${kind} fields named ${asked}. Qualify by enclosing group, one of: ${JSON.stringify(groups)}.`,
    };
  }
  if (byGroup.length > 0) {
    return { error: `ambiguous: ${byGroup.length} ${kind} fields under a group named ${asked}.` };
  }
  const names = candidates.map((entry) => entry.name).filter((it) => it !== '');
  return { error: `no ${kind} field named ${asked}. Available: ${JSON.stringify(names.slice(0, NAMES_LIMIT))}.` };
}

/** Every control that the name means, for callers that tell them apart themselves. */
export function resolveAddressAll(entries: readonly AddressEntry[], name: string, roles: readonly string[]): number[] {
  const { byName, byGroup } = findMatches(entries, name, roles);
  return (byName.length > 0 ? byName : byGroup).map(({ backendId }) => backendId);
}

function findMatches(entries: readonly AddressEntry[], name: string, roles: readonly string[]) {
  const wanted = normalizeName(name);
  const isWanted = (it: string) => normalizeName(it) === wanted;
  const candidates = entries.filter(({ role }) => roles.includes(role));
  // Controls of the same group share its path, and a page can have thousands of them hundreds of groups deep.
  const paths = new Set(candidates.map(({ groupPath }) => groupPath));
  const wantedPaths = new Set([...paths].filter((path) => path.some(isWanted)));
  return {
    candidates,
    byName: candidates.filter((entry) => isWanted(entry.name)),
    byGroup: candidates.filter(({ groupPath }) => wantedPaths.has(groupPath)),
  };
}
