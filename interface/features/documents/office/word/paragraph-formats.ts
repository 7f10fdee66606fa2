import type { ParagraphFormatting, TextFormatting } from '@eigenpal/docx-editor-core/types/document';
import type { Attrs, Mark, Node } from 'prosemirror-model';
import { Plugin, type Transaction } from 'prosemirror-state';
import { Mapping } from 'prosemirror-transform';
import type { DocumentLists } from './document-lists.ts';
import { changedNodes } from './changed-nodes.ts';
import { ownOnly } from './pasted.ts';
import { plainLine, type Styles } from './pasted-look.ts';

const indents = ['indentLeft', 'indentRight', 'indentFirstLine', 'hangingIndent'] as const;
const spacing = ['spaceBefore', 'spaceAfter', 'lineSpacing', 'lineSpacingRule'] as const;
/** What the library writes as the file said it at first, whatever the screen shows. */
const formats = [...indents, ...spacing] as const;
const written = [...formats, 'borders', 'shading', 'tabs', 'outlineLevel', 'contextualSpacing'];

/**
 * Keys and styles change how a paragraph stands on the screen: Backspace takes its indent away, Tab leads to the next level
 * of a list. The library wouldn't save the one, and shows the old sign for the other.
 */
export const savedFormats = (lists: DocumentLists, readStyles: () => Styles) =>
  new Plugin({
    appendTransaction(transactions, before, { doc, tr }) {
      const isEdit = transactions.some(({ docChanged }) => docChanged);
      if (!isEdit || transactions.some((one) => one.getMeta('history$'))) return null;
      const old = new Map(
        changedNodes('paragraph', before.doc, doc).map(({ node: { attrs } }) => [attrs.paraId, attrs])
      );
      let last: Node | undefined;
      let textMarks: readonly Mark[] | undefined;
      for (const { node, at } of changedNodes('paragraph', doc, before.doc)) {
        const now = node.attrs;
        const was = old.get(now.paraId);
        // For a moment both halves of a parted one have its id.
        old.delete(now.paraId);
        const changes = was
          ? was !== now && followed(was, now, lists, readStyles)
          : { ...parted(last?.attrs, now), ...saidBefore(doc.resolve(at).nodeBefore, now, readStyles) };
        const page = was && keptPage(was, now);
        const text = was ? undefined : textBehind(last, node, readStyles());
        let next = { ...now, ...changes, ...page };
        if (text) {
          const number = text.attrs.numPr && lists.lookOf(text.attrs.numPr);
          next = { ...text.attrs, ...number, paraId: now.paraId };
          textMarks = text.firstChild!.marks;
        } else if (!was && isBare(now)) {
          const { attrs } = plainLine(undefined, readStyles());
          const stands = Object.fromEntries(
            [...formats, 'defaultTextFormatting'].map((name) => [name, attrs[name]])
          );
          next = { ...now, ...stands, _originalFormatting: {} };
        }
        if (node.content.size === 0) next = withLetters(was, next, readStyles);
        if (!node.hasMarkup(node.type, next, node.marks)) tr.setNodeMarkup(at, undefined, next);
        if (was && was.styleId !== now.styleId) spaceLetters(tr, node, at, readStyles());
        last = node;
      }
      if (textMarks) tr.setStoredMarks(textMarks);
      return tr.docChanged ? tr : null;
    }
  });

/**
 * What begins behind a paragraph stands as that does. The library takes over its style alone; lists, and what follows a
 * heading, it sets by itself.
 */
export const standingAsBefore = () =>
  new Plugin({
    appendTransaction(transactions, before, { selection: { $from }, storedMarks, tr }) {
      const { $from: $before } = before.selection;
      const { parent: first } = $before;
      const { parent: second } = $from;
      const isNew =
        transactions.some(({ docChanged }) => docChanged) &&
        !transactions.some((one) => one.getMeta('history$')) &&
        [first, second].every(({ type }) => type.name === 'paragraph') &&
        second.content.size === 0 &&
        $from.node(-1).childCount > $before.node(-1).childCount &&
        tr.doc.resolve($from.before()).nodeBefore?.eq(first);
      if (!isNew || first.attrs.numPr || first.attrs.styleId !== second.attrs.styleId) return null;
      const missing = ['alignment', 'tabs', ...indents].filter(
        (name) => !second.attrs[name] && first.attrs[name]
      );
      if (missing.length === 0) return null;
      const taken = Object.fromEntries(missing.map((name) => [name, first.attrs[name]]));
      return tr
        .setNodeMarkup($from.before(), undefined, { ...second.attrs, ...taken })
        .setStoredMarks(storedMarks);
    }
  });

/** Emptied cells get a line without any format: what is written there stands as the text before it did. */
export const cellsAsBefore = () =>
  new Plugin({
    appendTransaction(transactions, before, { doc, tr }) {
      if (transactions.some((one) => one.getMeta('history$'))) return null;
      const back = new Mapping(transactions.flatMap(({ mapping }) => mapping.maps)).invert();
      for (const { node, at } of changedNodes('paragraph', doc, before.doc)) {
        if (!isBare(node.attrs)) continue;
        const { parent, nodeAfter: line } = before.doc.resolve(back.map(at, -1));
        const isEmptied = parent.type.name === 'tableCell' && line?.type.name === 'paragraph';
        if (!isEmptied || line.attrs.paraId === node.attrs.paraId || isBare(line.attrs)) continue;
        tr.setNodeMarkup(at, undefined, { ...line.attrs, ...ownOnly, paraId: node.attrs.paraId });
      }
      return tr.docChanged ? tr : null;
    }
  });

/** Such lines the library begins behind a page break or a table. It knows only later how text stands in the document. */
export const isBare = (attrs: Attrs) =>
  !attrs._originalFormatting && !attrs.styleId && !attrs.numPr && formats.every((name) => !attrs[name]);

function followed(was: Attrs, now: Attrs, lists: DocumentLists, readStyles: () => Styles): Attrs | undefined {
  const said = now._originalFormatting as ParagraphFormatting | null;
  if (!isSame(was.numPr, now.numPr)) {
    const { attrs } = plainLine(now.styleId ?? undefined, readStyles());
    const ofStyle = Object.fromEntries(indents.map((name) => [name, attrs[name]]));
    const ofList = now.numPr && lists.lookOf(now.numPr);
    return { ...ofStyle, ...ofList, _originalFormatting: without(said, indents) };
  }
  // A style takes the place of what the paragraph said itself, also its own style if it is chosen anew.
  if ([...spacing, 'styleId'].some((name) => was[name] !== now[name])) {
    const { attrs } = plainLine(now.styleId ?? undefined, readStyles());
    const ofNumber = Object.entries(attrs).filter(([name]) => /^(numPr|list)/.test(name));
    const number = now.numPrFromStyle && !attrs.numPr ? Object.fromEntries(ofNumber) : {};
    // Lines of a list stand as that says, whatever their style.
    const ofList = now.numPr && !now.numPrFromStyle && lists.lookOf(now.numPr);
    return { ...number, ...ofList, spacingExplicit: null, _originalFormatting: without(said, formats) };
  }
  const changed = indents.filter((name) => was[name] !== now[name] && said?.[name] !== now[name]);
  if (changed.length === 0) return;
  const stands = Object.fromEntries(changed.map((name) => [name, now[name] ?? 0]));
  // Nor does it write a first line without an indent, but one that hangs by nothing.
  const firstLine = stands.indentFirstLine === 0 && { hangingIndent: true };
  return { _originalFormatting: { ...(said ?? shownIn(now)), ...stands, ...firstLine } };
}

/** Of a paragraph that said nothing the library writes how it stands, but not what it lacks. */
const shownIn = (attrs: Attrs): ParagraphFormatting =>
  Object.fromEntries(written.flatMap((name) => (attrs[name] ? [[name, attrs[name]]] : [])));

/** How far apart its letters stand is the only thing of a style that the library doesn't show at once. */
function spaceLetters(tr: Transaction, { attrs, content }: Node, at: number, styles: Styles) {
  const { marks, type } = plainLine(attrs.styleId ?? undefined, styles).firstChild!;
  const spaced = type.schema.marks.characterSpacing!;
  const [from, to] = [at + 1, at + 1 + content.size];
  tr.removeMark(from, to, spaced);
  const ofStyle = spaced.isInSet(marks);
  if (ofStyle) tr.addMark(from, to, ofStyle);
}

/**
 * An empty line is as high as the letters that could be typed there. Of their look the library saves only what the file said
 * at first, and it forgets their font once somebody chooses anything else for them.
 */
function withLetters(was: Attrs | undefined, now: Attrs, readStyles: () => Styles): Attrs {
  const [before, chosen] = [was, now].map((attrs) => attrs?.defaultTextFormatting as TextFormatting | null);
  if (!chosen || isSame(before, chosen)) return now;
  const said = now._originalFormatting as ParagraphFormatting | null;
  const { attrs } = plainLine(now.styleId ?? undefined, readStyles(), said?.runProperties);
  const saved = attrs.defaultTextFormatting as TextFormatting | null;
  const { fontFamily, fontSize, fontSizeCs } = before ?? saved ?? {};
  const defaultTextFormatting = { fontFamily, fontSize, fontSizeCs, ...chosen };
  if (isSame(lettersOf(saved), lettersOf(defaultTextFormatting))) return { ...now, defaultTextFormatting };
  const _originalFormatting = { ...(said ?? shownIn(now)), runProperties: defaultTextFormatting };
  return { ...now, defaultTextFormatting, _originalFormatting };
}

const lettersOf = (look: TextFormatting | null) => [
  look?.fontFamily?.ascii,
  ...(['fontSize', 'bold', 'italic', 'underline', 'strike', 'color', 'highlight'] as const).map(
    (name) => look?.[name]
  )
];

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** A page break that stands in the text is no format, which another style would take away. */
const keptPage = (was: Attrs, now: Attrs): Attrs | undefined =>
  was.pageBreakBefore && was.renderedPageBreakBefore && !now.pageBreakBefore
    ? { pageBreakBefore: true, renderedPageBreakBefore: true }
    : undefined;

/** Of a paragraph that begins a page the second half doesn't begin one again. What is pasted does. */
const parted = (first: Attrs | undefined, second: Attrs): Attrs | undefined =>
  second.paraId && second.paraId === first?.paraId && second.pageBreakBefore
    ? { pageBreakBefore: null, renderedPageBreakBefore: null }
    : undefined;

/**
 * A new paragraph that stands as the one before it says so in the same words, and one that stands as its style says nothing.
 * The library would write all of that into each.
 */
function saidBefore(first: Node | null, second: Attrs, readStyles: () => Styles): Attrs | undefined {
  if (second._originalFormatting) return;
  const isAlike = (other: Attrs) => formats.every((name) => isSame(other[name] || 0, second[name] || 0));
  const isSameKind =
    first?.isTextblock && first.attrs.styleId === second.styleId && isSame(first.attrs.numPr, second.numPr);
  if (isSameKind && isAlike(first.attrs)) {
    const { spacingExplicit, _originalFormatting } = first.attrs;
    return { spacingExplicit, _originalFormatting };
  }
  const { attrs } = plainLine(second.styleId ?? undefined, readStyles());
  return isAlike(attrs) ? { _originalFormatting: {} } : undefined;
}

/** What begins behind a heading is text, if its style says so: answers how that looks. */
function textBehind(first: Node | undefined, second: Node, styles: Styles) {
  const { paraId, styleId } = second.attrs;
  const isNew =
    paraId && paraId === first?.attrs.paraId && first!.content.size > 0 && second.content.size === 0;
  const next = isNew && styles?.styles.find((style) => style.styleId === styleId)?.next;
  return next && next !== styleId ? plainLine(next, styles) : undefined;
}

const without = (said: ParagraphFormatting | null, names: readonly string[]) =>
  Object.fromEntries(Object.entries(said ?? {}).filter(([name]) => !names.includes(name)));

/** Paragraphs without the number that their style gives them. The library wouldn't save that. */
export function unnumberedIn(doc: Node, styles: Styles) {
  const numbered = new Map<string, boolean>();
  const isNumbered = (style: string) => {
    if (!numbered.has(style)) numbered.set(style, Boolean(plainLine(style, styles).attrs.numPr));
    return numbered.get(style)!;
  };
  const ids: string[] = [];
  doc.descendants(({ attrs, isTextblock }) => {
    if (isTextblock && attrs.paraId && attrs.styleId && !attrs.numPr && isNumbered(attrs.styleId))
      ids.push(attrs.paraId);
  });
  return ids;
}
