import { SaxesParser } from 'saxes';

/** An element without its namespace's prefix, and the text that stands in it directly. */
export type XmlElement = {
  name: string;
  attributes: Record<string, string>;
  children: XmlElement[];
  text: string;
};

/** Far beyond any invoice. Each element takes a hundred times the memory of the signs that it is written with. */
const most = { parts: 300_000, depth: 100 };

/**
 * The document's root; nothing for what is not well-formed, or far larger than an invoice. The parser ends at the first
 * fault, knows no entities but XML's own, and its time grows only with the length of the text, whatever somebody has
 * written there.
 */
export function parseInvoiceXml(xml: string): XmlElement | undefined {
  const document: XmlElement = { name: '', attributes: {}, children: [], text: '' };
  const open = [document];
  const addText = (text: string) => void (open.at(-1)!.text += text);

  let parts = 0;
  const count = () => {
    if ((parts += 1) > most.parts || open.length > most.depth) throw new Error('This is no invoice');
  };

  const parser = new SaxesParser();
  parser.on('attribute', count);
  parser.on('error', (fault) => {
    throw fault;
  });
  parser.on('opentag', ({ name, attributes }) => {
    count();
    const element = { name: name.replace(/^.*:/, ''), attributes, children: [], text: '' };
    open.at(-1)!.children.push(element);
    open.push(element);
  });
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.on('closetag', () => void open.pop());
  try {
    parser.write(xml).close();
  } catch {
    return undefined;
  }
  return document.children[0];
}
