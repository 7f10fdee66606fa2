import { schema, toProseDoc } from '@eigenpal/docx-editor-core/prosemirror';
import type {
  Document,
  Paragraph,
  ParagraphFormatting,
  Run,
  TextFormatting
} from '@eigenpal/docx-editor-core/types/document';
import { Fragment, Slice, type Node, type ParseRule, type TagParseRule } from 'prosemirror-model';
import type { DocumentLists } from './document-lists.ts';
import type { ListedLine } from './pasted-lists.ts';

export type Styles = Document['package']['styles'];

/** The formats that a paragraph may say itself, as both the library and the file call them. */
const formats = [
  'alignment',
  'spaceBefore',
  'spaceAfter',
  'lineSpacing',
  'lineSpacingRule',
  'indentLeft',
  'indentRight',
  'indentFirstLine',
  'hangingIndent'
];

/** Text from elsewhere looks as its style says, apart from what it says itself. `around` is the style of the place. */
export function dressed(slice: Slice, around: string | undefined, lists: DocumentLists, styles: Styles) {
  const looks = new Map<string | undefined, Node>();
  const lookOf = (style: string | undefined) => {
    if (!looks.has(style)) looks.set(style, plainLine(style, styles));
    return looks.get(style)!;
  };
  const numbers = new Map<number, number>();
  const listOf = (line: ListedLine) => {
    if (line.list > 0 && !numbers.has(line.list)) numbers.set(line.list, lists.add(line));
    return lists.lookOf({ numId: numbers.get(line.list) ?? 1, ilvl: line.level });
  };
  const dressAll = (content: Fragment, style: string | undefined) =>
    Fragment.from(content.content.map((node) => dress(node, style)));

  function dress(node: Node, style: string | undefined): Node {
    if (node.isInline) {
      const { marks } = lookOf(style).firstChild!;
      return node.mark(
        marks.reduce((all, mark) => (mark.type.isInSet(all) ? all : mark.addToSet(all)), node.marks)
      );
    }
    // Files have no cells of their own for heads.
    if (node.type.name === 'tableHeader')
      return schema.nodes.tableCell!.create(node.attrs, dressAll(inBold(node.content), undefined));
    if (node.type.name !== 'paragraph') return node.copy(dressAll(node.content, undefined));
    const { numPr, ...attributes } = node.attrs;
    const styleId = headingLike(attributes.styleId, styles) ?? style;
    const list = numPr && listOf(numPr as ListedLine);
    // A list has indents of its own.
    const own = Object.fromEntries(
      formats.flatMap((name) => (attributes[name] && !list?.[name] ? [[name, attributes[name]]] : []))
    );
    const said: ParagraphFormatting = { ...own, ...(list && { numPr: list.numPr }), styleId };
    const { attrs } = lookOf(styleId);
    const ofStyle = attrs.numPr && lists.lookOf(attrs.numPr);
    return schema.nodes.paragraph!.create(
      { ...attrs, ...ofStyle, ...own, ...list, _originalFormatting: said, _originalRunBoundaries: null },
      dressAll(node.content, styleId)
    );
  }
  const [first, ...others] = slice.content.content;
  if (!first) return slice;
  const content = [
    dress(first, slice.openStart > 0 ? around : undefined),
    ...others.map((node) => dress(node, undefined))
  ];
  return new Slice(Fragment.from(content), slice.openStart, slice.openEnd);
}

const inBold = (content: Fragment): Fragment =>
  Fragment.from(
    content.content.map((node) =>
      node.isText ? node.mark(schema.mark('bold').addToSet(node.marks)) : node.copy(inBold(node.content))
    )
  );

/** How the library shows a text in a file that says nothing but its style, and perhaps how the end of the line looks. */
export function plainLine(styleId: string | undefined, styles: Styles, runProperties?: TextFormatting) {
  const text: Run = { type: 'run', content: [{ type: 'text', text: '.' }] };
  const line: Paragraph = { type: 'paragraph', formatting: { styleId, runProperties }, content: [text] };
  return toProseDoc({ package: { document: { content: [line] } } }, { styles }).firstChild!;
}

/** Each language has names of its own for its headings, but all say which one it is. */
function headingLike(name: string | undefined, styles: Styles) {
  const level = /^Heading(\d)$/.exec(name ?? '')?.[1];
  return styles?.styles.find((style) => style.name?.toLowerCase() === `heading ${level}`)?.styleId;
}

/** Browsers give colours as "rgb(10, 20, 30)", files want "0A141E". */
function hexOf(color: string) {
  const [red, green, blue, strength = 1] = Array.from(color.matchAll(/[\d.]+/g), Number);
  if (!color.startsWith('rgb') || blue === undefined || strength === 0) return '';
  return [red!, green!, blue]
    .map((part) => part.toString(16).padStart(2, '0'))
    .join('')
    .toUpperCase();
}

const isNearlyWhite = (hex: string) => /^([C-F].){3}$/.test(hex);

/** Between the paragraphs of mails. */
export const blankLine: ParseRule = {
  tag: 'div',
  node: 'paragraph',
  getAttrs: ({ childNodes }) => (childNodes.length === 1 && childNodes[0]!.nodeName === 'BR' ? null : false)
};

const isForElements = (rule: ParseRule): rule is TagParseRule => rule.tag !== undefined;

/** So begins what a new picture or link is called until it is saved. */
export const newRelation = 'rId_img_';

/** The library's rules for reading a page are made for what it has written itself. */
export function forPages(rule: ParseRule): ParseRule {
  if (isForElements(rule)) {
    const { getAttrs } = rule;
    if (rule.node === 'image') {
      // Pictures that lie elsewhere would be missing in the file, and with one that is written as text nothing is saved.
      const isStored = (picture: HTMLElement) =>
        /^data:image\/[^,]+;base64,/.test(picture.getAttribute('src') ?? '');
      const read = (picture: HTMLElement) =>
        isStored(picture) && { ...getAttrs?.(picture), rId: newRelation + crypto.randomUUID() };
      return { ...rule, tag: 'img', getAttrs: read };
    }
    if (rule.node !== 'paragraph' || !getAttrs) return rule;
    const readLine = (line: HTMLElement) => {
      const { list } = line.dataset;
      return { ...getAttrs(line), numPr: list ? (JSON.parse(list) as ListedLine) : null };
    };
    return { ...rule, getAttrs: readLine } satisfies TagParseRule;
  }
  const read = {
    textColor(value: string) {
      const rgb = hexOf(value);
      // White letters stood on a dark page.
      return rgb && rgb !== '000000' && !isNearlyWhite(rgb) && { rgb };
    },
    highlight(value: string) {
      const color = hexOf(value);
      return color && color !== 'FFFFFF' && { color: `#${color}` };
    },
    fontFamily(value: string) {
      const font = value.split(',')[0]!.trim().replace(/['"]/g, '');
      // Letters such as "č" have a font of their own.
      return (
        !/^(|inherit|initial|system-ui|-apple-system|(sans-)?serif|monospace)$/.test(font) && {
          ascii: font,
          hAnsi: font
        }
      );
    }
  }[rule.mark ?? ''];
  return read ? { ...rule, getAttrs: (value) => read(value) || false } : rule;
}
