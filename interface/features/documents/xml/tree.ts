/** One row of the tree, which keeps the syntax that stood around it. */
export type XmlTreeNode = {
  id: number;
  kind: 'element' | 'text' | 'cdata' | 'comment' | 'instruction';
  /** The element's; of an instruction its target. */
  name: string;
  /** Also of an element that holds only text. */
  value: string;
  attributes: { name: string; value: string }[];
  /** False for the declaration, which a parsed tree doesn't hold: its value is shown as it was written. */
  dom: boolean;
  children: XmlTreeNode[];
};

export type ParsedXml = { nodes: XmlTreeNode[]; count: number; error?: 'invalid' };

export function parseXmlTree(xmlText: string): ParsedXml {
  let count = 0;
  const make = (node: Partial<XmlTreeNode> & Pick<XmlTreeNode, 'kind'>): XmlTreeNode => ({
    id: count++,
    name: '',
    value: '',
    attributes: [],
    dom: true,
    children: [],
    ...node
  });
  if (!xmlText.trim()) return { nodes: [], count };

  const parsed = new DOMParser().parseFromString(xmlText, 'application/xml');
  if (parsed.getElementsByTagName('parsererror').length > 0) return { nodes: [], count, error: 'invalid' };

  const read = (node: Node): XmlTreeNode[] => {
    const value = node.nodeValue ?? '';
    switch (node.nodeType) {
      case Node.ELEMENT_NODE:
        return [readElement(node as Element)];
      case Node.TEXT_NODE:
        return value.trim() ? [make({ kind: 'text', value: value.trim() })] : [];
      case Node.CDATA_SECTION_NODE:
        return [make({ kind: 'cdata', value })];
      case Node.COMMENT_NODE:
        return [make({ kind: 'comment', value })];
      case Node.PROCESSING_INSTRUCTION_NODE:
        return [make({ kind: 'instruction', name: node.nodeName, value })];
      default:
        return [];
    }
  };
  const readElement = (element: Element): XmlTreeNode => {
    const row = make({
      kind: 'element',
      name: element.nodeName,
      attributes: [...element.attributes].map(({ name, value }) => ({ name, value }))
    });
    const children = [...element.childNodes].flatMap(read);
    const [only] = children;
    if (children.length === 1 && only!.kind === 'text') row.value = only!.value;
    else row.children = children;
    return row;
  };

  const declaration = /^\s*(<\?xml\s[^>]*\?>)/.exec(xmlText)?.[1];
  const first = declaration
    ? [make({ kind: 'instruction', name: 'xml', value: declaration, dom: false })]
    : [];
  return { nodes: [...first, ...[...parsed.childNodes].flatMap(read)], count };
}
