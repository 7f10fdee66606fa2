import { SaxesParser } from 'saxes';
import { Unreadable } from './unreadable.ts';

type Listener = {
  open?: (name: string, attributes: Record<string, string>) => void;
  text?: (text: string) => void;
  close?: (name: string) => void;
};

/** Tells the elements of an XML text one after another, so that a large one needs no tree. */
export function readXml(xml: string, { open, text, close }: Listener) {
  const parser = new SaxesParser();
  if (open) parser.on('opentag', ({ name, attributes }) => open(name, attributes));
  if (text) {
    parser.on('text', text);
    parser.on('cdata', text);
  }
  if (close) parser.on('closetag', ({ name }) => close(name));
  parser.on('error', (error) => {
    throw new Unreadable('damaged', error.message);
  });
  parser.write(xml).close();
}

/** The same without the prefixes, which sheets of some programs carry before all their names. */
export function readUnprefixedXml(xml: string, { open, text, close }: Listener) {
  const bare = (name: string) => name.slice(name.indexOf(':') + 1);
  readXml(xml, {
    text,
    open: open && ((name, attributes) => open(bare(name), attributes)),
    close: close && ((name) => close(bare(name)))
  });
}
