import { SaxesParser } from 'saxes';

const MAX_DEPTH = 64;
const NOT_HTML = ['text', 'text/plain', 'xhtml'];

export interface XmlElement {
  /** Without its prefix. */
  name: string;
  /** By their names with prefixes. */
  attributes: Record<string, string>;
  /** Elements and texts in their order. */
  content: (XmlElement | string)[];
}

/** The root element. Throws when the text is not well-formed, or nested too deeply. */
export function readXml(text: string): XmlElement {
  const document: XmlElement = { name: '', attributes: {}, content: [] };
  const open = [document];
  const parser = new SaxesParser({ xmlns: true });
  parser.on('error', (error) => {
    throw error;
  });
  parser.on('opentag', ({ local, attributes }) => {
    if (open.length > MAX_DEPTH) throw new Error('nested too deeply');
    const values = Object.values(attributes).map((it) => [it.name, it.value]);
    const element: XmlElement = { name: local, attributes: Object.fromEntries(values), content: [] };
    open.at(-1)!.content.push(element);
    open.push(element);
  });
  parser.on('closetag', () => void open.pop());
  const addText = (piece: string) => void open.at(-1)!.content.push(piece);
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.write(text).close();
  const root = document.content.find((it) => typeof it !== 'string');
  if (!root) throw new Error('no root element');
  return root;
}

export function elementsOf({ content }: XmlElement, name: string): XmlElement[] {
  return content.filter((it): it is XmlElement => typeof it !== 'string' && it.name === name);
}

/** All text in the element. */
export function textOf({ content }: XmlElement): string {
  return content.map((it) => (typeof it === 'string' ? it : textOf(it))).join('');
}

/** The content as HTML. Its texts are HTML themselves, unless they are said to be something else. */
export function htmlOf(
  { content, attributes }: XmlElement,
  isHtml = !NOT_HTML.includes(attributes.type ?? ''),
): string {
  const parts = content.map((it) => {
    if (typeof it !== 'string') return `<${it.name}>${htmlOf(it, isHtml)}</${it.name}>`;
    return isHtml ? it : it.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  });
  return parts.join('');
}
