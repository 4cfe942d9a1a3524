import { doJobs } from '../../../../../platform/thread/index.ts';

/** As the engine describes it. */
interface DomNode {
  backendNodeId: number;
  children?: DomNode[];
  shadowRoots?: DomNode[];
  contentDocument?: DomNode;
  shadowRootType?: 'user-agent' | 'open' | 'closed';
}

export const closedTreeJobs = {
  /** The text describes a whole page, which can take many megabytes. */
  find(text: Uint8Array[]): number[] {
    const nodes: DomNode[] = [JSON.parse(Buffer.concat(text).toString()).result.node]; // grows
    for (const { children = [], shadowRoots = [], contentDocument } of nodes) {
      nodes.push(...children, ...shadowRoots, ...(contentDocument ? [contentDocument] : []));
    }
    return nodes.filter((it) => it.shadowRootType === 'closed').map((it) => it.backendNodeId);
  },
};
doJobs(closedTreeJobs);
