import type { TextFormatting } from '@eigenpal/docx-editor-core/types/document';
import type { Attrs, Mark, Node } from 'prosemirror-model';
import { Plugin, type EditorState, type Transaction } from 'prosemirror-state';
import { changedNodes } from './changed-nodes.ts';
import { plainLine, type Styles } from './pasted-look.ts';

const isAround = ({ type }: Mark) => /^(hyperlink|comment|insertion)$/.test(type.name);

/**
 * To the library text at the end of a link, a comment or a tracked change stands beside it. What is typed in the place of
 * their last words is still part of them.
 */
export const keptAround = () =>
  new Plugin({
    appendTransaction(transactions, before, { tr, selection, doc }) {
      const { from } = before.selection;
      const isTyped = selection.empty && selection.from > from && selection.$from.parent.isTextblock;
      if (!isTyped || !isTyping(transactions) || doc.resolve(from).parent !== selection.$from.parent)
        return null;
      const marks = typedOver(before);
      if (marks.length === 0) return null;
      for (const mark of marks) tr.addMark(from, selection.from, mark);
      // The next letter belongs there, too.
      const present = tr.doc.resolve(selection.from).marks();
      return tr.setStoredMarks(marks.reduce((all, mark) => mark.addToSet(all), present));
    }
  });

const isTyping = (transactions: readonly Transaction[]) =>
  transactions.some(({ docChanged }) => docChanged) &&
  !transactions.some((one) => one.getMeta('paste') || one.getMeta('history$'));

/** What stood around all that was selected, or is still to be typed. */
function typedOver({
  doc,
  selection: { from, to, empty, $from, $to },
  storedMarks
}: EditorState): readonly Mark[] {
  if (empty) return (storedMarks ?? []).filter(isAround);
  if (!$from.sameParent($to)) return [];
  const texts: Node[] = [];
  doc.nodesBetween(from, to, (node) => void (node.isInline && texts.push(node)));
  const [first, ...others] = texts;
  return (first?.marks ?? []).filter(
    (mark) => isAround(mark) && others.every(({ marks }) => mark.isInSet(marks))
  );
}

/** What the library calls the looks of letters where a line has no letter yet. */
const looks: Record<string, (attrs: Attrs) => Partial<TextFormatting>> = {
  bold: () => ({ bold: true }),
  italic: () => ({ italic: true }),
  strike: () => ({ strike: true }),
  underline: ({ style }) => ({ underline: { style: style ?? 'single' } }),
  highlight: ({ color }) => ({ highlight: color }),
  textColor: (color) => ({ color })
};

export const looksIn = (marks: readonly Mark[]): Partial<TextFormatting> =>
  Object.assign({}, ...marks.map(({ type, attrs }) => looks[type.name]?.(attrs)));

/** Behind Enter the library goes on with the font alone. */
export const lookGoesOn = () =>
  new Plugin({
    appendTransaction(transactions, { selection: { $from: $before }, storedMarks }, { selection, tr }) {
      const { $from } = selection;
      const [first, second] = [$before.parent, $from.parent];
      const isBegun =
        isTyping(transactions) &&
        [first, second].every(({ type }) => type.name === 'paragraph') &&
        second.content.size === 0 &&
        first.attrs.styleId === second.attrs.styleId &&
        $from.depth === $before.depth &&
        $from.node(-1).childCount > $before.node(-1).childCount;
      const marks = isBegun ? (storedMarks ?? $before.marks()).filter(({ type }) => looks[type.name]) : [];
      if (marks.length === 0) return null;
      const defaultTextFormatting = { ...second.attrs.defaultTextFormatting, ...looksIn(marks) };
      return tr.setNodeMarkup($from.before(), undefined, { ...second.attrs, defaultTextFormatting });
    }
  });

/** Within text that was inserted under tracking the library saves letters alone, so new tabs and lines there are plain. */
export const plainBreaks = () =>
  new Plugin({
    appendTransaction(transactions, before, { doc, tr }) {
      const isEdit = transactions.some(({ docChanged }) => docChanged);
      if (!isEdit || transactions.some((one) => one.getMeta('history$'))) return null;
      const known = new Set(changedNodes('paragraph', before.doc, doc).flatMap(({ node }) => node.children));
      for (const { node, at } of changedNodes('paragraph', doc, before.doc))
        node.forEach((one, offset) => {
          const isNew = /^(tab|hardBreak)$/.test(one.type.name) && !known.has(one);
          const place = at + 1 + offset;
          if (isNew) tr.removeMark(place, place + 1, one.type.schema.marks.insertion);
        });
      return tr.docChanged ? tr : null;
    }
  });

const isFont = ({ type }: Mark) => /^font(Size|Family)$/.test(type.name);

/** What is typed into an empty line is drawn in the font of that line, but the library would save it without one. */
export const fontsAsDrawn = (readStyles: () => Styles) =>
  new Plugin({
    appendTransaction(transactions, _before, { tr, selection: { $from } }) {
      const { parent } = $from;
      const isBare = (node: Node) => node.isText && node.marks.filter(isFont).length < 2;
      if (!transactions.some(({ docChanged }) => docChanged) || !parent.children.some(isBare)) return null;
      const fonts = fontsIn(parent, readStyles());
      parent.forEach((node, offset) => {
        const start = $from.start() + offset;
        for (const font of fonts)
          if (node.isText && !font.type.isInSet(node.marks)) tr.addMark(start, start + node.nodeSize, font);
      });
      return tr.docChanged ? tr : null;
    }
  });

/** The fonts of text that says nothing itself: those of its line, else of the style. */
export function fontsIn({ attrs, type: { schema } }: Node, styles: Styles): readonly Mark[] {
  if (!attrs.defaultTextFormatting)
    return plainLine(attrs.styleId ?? undefined, styles).firstChild!.marks.filter(isFont);
  const { fontSize, fontSizeCs, fontFamily } = attrs.defaultTextFormatting as TextFormatting;
  const fonts: Mark[] = [];
  if (fontSize) fonts.push(schema.mark('fontSize', { size: fontSize, sizeCs: fontSizeCs ?? fontSize }));
  if (fontFamily) fonts.push(schema.mark('fontFamily', fontFamily));
  return fonts;
}
