import { isListedElement } from './dom-facts.ts';

/** As the engine describes an element of a page. */
interface DomNode {
  localName: string;
  backendNodeId: number;
  /** Names and values in turn. */
  attributes?: string[];
  children?: DomNode[];
}

/** A control or label of the markup, with the number by which the engine knows it. */
export interface ListedNode {
  localName: string;
  idAttr: string;
  nameAttr: string;
  backendId: number;
}

/** The controls and labels of the page itself, without its frames and shadow trees, in the order of the markup. */
export function listedNodes(root: DomNode): ListedNode[] {
  const found: ListedNode[] = [];
  const waiting = [root];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const attributes = attributesOf(node);
    const { localName, backendNodeId: backendId } = node;
    if (isListedElement(localName, (name) => attributes.get(name) ?? null)) {
      found.push({
        localName,
        idAttr: attributes.get('id') ?? '',
        nameAttr: attributes.get('name') ?? '',
        backendId,
      });
    }
    waiting.push(...(node.children?.toReversed() ?? []));
  }
  return found;
}

function attributesOf({ attributes = [] }: DomNode): Map<string, string> {
  const found = new Map<string, string>();
  for (let at = 0; at < attributes.length; at += 2) found.set(attributes[at]!, attributes[at + 1]!);
  return found;
}
