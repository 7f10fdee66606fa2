import type { Node } from 'prosemirror-model';

export type Changed = { node: Node; at: number };

/** The paragraphs or tables that the other version of the document doesn't have as they are. */
export function changedNodes(name: 'paragraph' | 'table', doc: Node, other: Node): Changed[] {
  const changed: Changed[] = [];
  const compare = (parent: Node, start: number, others: Node[]) => {
    const known = new Set(others.flatMap(({ children }) => children));
    parent.forEach((node, offset) => {
      if (known.has(node)) return;
      if (node.type.name === name) changed.push({ node, at: start + offset });
      if (!node.isTextblock) compare(node, start + offset + 1, [...known]);
    });
  };
  compare(doc, 0, [other]);
  return changed;
}
