import type { Element } from '@xmldom/xmldom';
import { childNamed, closest, copyOf, descendants, elementsOf, insertAfter } from '../xml-tree.ts';

/**
 * A section that names no header or footer has that of the section before it. Once somebody has deleted the end of that one,
 * the next section gets what it named. `requireNext` is called where that lies further on.
 */
export function watchHeaders(root: Element, requireNext: () => void) {
  const around = [...descendants(root).filter(({ localName }) => localName === 'pPr'), root];
  const ends = around.flatMap((holder) => {
    const section = childNamed(holder, 'sectPr');
    return section ? { holder, headers: headersIn(section) } : [];
  });
  return () => {
    let next: Element | undefined;
    for (const { holder, headers } of ends.reverse()) {
      const section = closest(holder, root.localName!) && childNamed(holder, 'sectPr');
      if (section) next = section;
      else if (next) {
        const known = new Set(headersIn(next).map(kindOf));
        for (const header of headers) if (!known.has(kindOf(header))) insertAfter(next, copyOf(header), null);
      } else if (headers.length > 0) requireNext();
    }
  };
}

const headersIn = (section: Element) =>
  elementsOf(section).filter(({ localName }) => /^(header|footer)Reference$/.test(localName!));
const kindOf = (header: Element) => `${header.localName} ${header.getAttribute('w:type')}`;
