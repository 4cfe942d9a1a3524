import { setImmediate } from 'node:timers/promises';
import { SaxesParser } from 'saxes';

const MAX_DEPTH = 64;
/** An element is taken in at once, with all of them. */
const MAX_ATTRIBUTES = 1_000;
/** How much is parsed before the other work of the process has its turn. */
const STEP = 16 * 1024;

export interface XmlElement {
  /** Without its prefix. */
  name: string;
  attributes: Record<string, string>;
  /** Elements and texts in their order. */
  content: (XmlElement | string)[];
}

/** The root element. Throws when the text is not well-formed, or nested too deeply. */
export async function readXml(text: string): Promise<XmlElement> {
  const document: XmlElement = { name: '', attributes: {}, content: [] };
  const open = [document];
  const parser = new SaxesParser({ xmlns: true });
  parser.on('error', (error) => {
    throw error;
  });
  let attributeCount = 0;
  parser.on('attribute', () => {
    if (++attributeCount > MAX_ATTRIBUTES) throw new Error('too many attributes');
  });
  parser.on('opentag', ({ local, attributes }) => {
    attributeCount = 0;
    if (open.length > MAX_DEPTH) throw new Error('nested too deeply');
    const values = Object.values(attributes).map((it) => [it.local, it.value]);
    const element: XmlElement = { name: local, attributes: Object.fromEntries(values), content: [] };
    open.at(-1)!.content.push(element);
    open.push(element);
  });
  parser.on('closetag', () => void open.pop());
  const addText = (piece: string) => void open.at(-1)!.content.push(piece);
  parser.on('text', addText);
  parser.on('cdata', addText);
  for (let start = 0; start < text.length; start += STEP) {
    if (start > 0) await setImmediate();
    parser.write(text.slice(start, start + STEP));
  }
  parser.close();
  const root = document.content.find((it) => typeof it !== 'string');
  if (!root) throw new Error('no root element');
  return root;
}

export function elementsOf({ content }: XmlElement, name: string): XmlElement[] {
  return content.filter((it): it is XmlElement => typeof it !== 'string' && it.name === name);
}

/** All text in the element; empty without one. */
export function textOf(element: XmlElement | undefined): string {
  return element?.content.map((it) => (typeof it === 'string' ? it : textOf(it))).join('') ?? '';
}
