import { SaxesParser } from 'saxes';

/** An element without its namespace's prefix, and the text that stands in it directly. */
export type XmlElement = {
  name: string;
  attributes: Record<string, string>;
  children: XmlElement[];
  text: string;
};

/**
 * The document's root; nothing for what is not well-formed. The parser ends at the first fault, knows no entities but
 * XML's own, and its time grows only with the length of the text, whatever somebody has written there.
 */
export function parseXml(xml: string): XmlElement | undefined {
  const document: XmlElement = { name: '', attributes: {}, children: [], text: '' };
  const open = [document];
  const addText = (text: string) => void (open.at(-1)!.text += text);

  const parser = new SaxesParser();
  parser.on('error', (fault) => {
    throw fault;
  });
  parser.on('opentag', ({ name, attributes }) => {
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
