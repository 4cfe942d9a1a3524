import { isControlElement } from './dom-facts.ts';

/** As the engine describes an element of a page. */
interface DomNode {
  localName: string;
  backendNodeId: number;
  /** Names and values in turn. */
  attributes?: string[];
  children?: DomNode[];
}

/** A control of the markup, with the number by which the engine knows it. */
export interface DomControlNode {
  localName: string;
  idAttr: string;
  nameAttr: string;
  backendId: number;
}

/** The controls of the page itself, without its frames and shadow trees, in the order of the markup. */
export function domControlNodes(root: DomNode): DomControlNode[] {
  const found: DomControlNode[] = [];
  const waiting = [root];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    const attributes = attributesOf(node);
    const { localName, backendNodeId: backendId } = node;
    if (isControlElement(localName, (name) => attributes.get(name) ?? null)) {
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
