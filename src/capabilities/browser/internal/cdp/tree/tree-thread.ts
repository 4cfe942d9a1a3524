/*
 * Turns the fetched texts of a page's trees into a snapshot and a list of its controls, as a job
 * registered with doJobs. The texts are parsed once and the same nodes go to the index and to the
 * chosen format, so both describe the same state of the page.
 */
import { doJobs } from '../../../../../platform/thread/index.ts';
import type { AXNode } from '../../../../../shared/web/ax-tree.ts';
import { type AddressEntry, indexAddressableNodes } from './address-index.ts';
import { type AXTrees, readAXTrees } from './read-ax-tree.ts';
import { type FormattedSnapshot, formatInteractiveSnapshot, formatSnapshotFromAXNodes } from './snapshot-text.ts';

/**
 * Shared by the results without refs, so nothing may be added to it.
 */
const NO_REFS: FormattedSnapshot['refMap'] = new Map();

/**
 * `interactive` still has refs and the texts around fields, while `names` keeps just controls and
 * their named groups. `none` is for callers that need the entries alone.
 */
const FORMATS = {
  full: (nodes: AXNode[]) => formatSnapshotFromAXNodes(nodes, false),
  interactive: (nodes: AXNode[]) => formatSnapshotFromAXNodes(nodes, true),
  names: (nodes: AXNode[]) => ({ text: formatInteractiveSnapshot(nodes), refMap: NO_REFS }),
  none: () => ({ text: '', refMap: NO_REFS }),
};

export type SnapshotFormat = keyof typeof FORMATS;

/** What a page shows, and its controls. A large page has tens of thousands of nodes. */
export const treeJobs = {
  read({ trees, format }: { trees: AXTrees; format: SnapshotFormat }): FormattedSnapshot & { entries: AddressEntry[] } {
    const nodes = readAXTrees(trees);
    return { entries: indexAddressableNodes(nodes), ...FORMATS[format](nodes) };
  },
};
doJobs(treeJobs);
