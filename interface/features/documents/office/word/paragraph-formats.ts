import type { ParagraphFormatting } from '@eigenpal/docx-editor-core/types/document';
import type { Attrs, Node } from 'prosemirror-model';
import { Plugin } from 'prosemirror-state';
import type { DocumentLists } from './document-lists.ts';
import { plainLine, type Styles } from './pasted-look.ts';

const indents = ['indentLeft', 'indentRight', 'indentFirstLine', 'hangingIndent'] as const;
/** What the library writes as the file said it at first, whatever the screen shows. */
const formats = [...indents, 'spaceBefore', 'spaceAfter', 'lineSpacing', 'lineSpacingRule'] as const;

/**
 * Keys and styles change how a paragraph stands on the screen: Backspace takes its indent away, Tab leads to the next level
 * of a list. The library wouldn't save the one, and shows the old sign for the other.
 */
export const savedFormats = (lists: DocumentLists, readStyles: () => Styles) =>
  new Plugin({
    appendTransaction(transactions, before, { doc, tr }) {
      const isEdit = transactions.some(({ docChanged }) => docChanged);
      if (!isEdit || transactions.some((one) => one.getMeta('history$'))) return null;
      const old = new Map(changedLines(before.doc, doc).map(({ line }) => [line.attrs.paraId, line.attrs]));
      let last: Attrs | undefined;
      for (const { line, at } of changedLines(doc, before.doc)) {
        const was = old.get(line.attrs.paraId);
        // For a moment both halves of a parted one have its id.
        old.delete(line.attrs.paraId);
        const changes = was
          ? was !== line.attrs && followed(was, line.attrs, lists, readStyles)
          : parted(last, line.attrs);
        const page = was && keptPage(was, line.attrs);
        if (changes || page) tr.setNodeMarkup(at, undefined, { ...line.attrs, ...changes, ...page });
        last = line.attrs;
      }
      return tr.docChanged ? tr : null;
    }
  });

function followed(was: Attrs, now: Attrs, lists: DocumentLists, readStyles: () => Styles): Attrs | undefined {
  const said = now._originalFormatting as ParagraphFormatting | null;
  if (JSON.stringify(was.numPr) !== JSON.stringify(now.numPr)) {
    const { attrs } = plainLine(now.styleId ?? undefined, readStyles());
    const ofStyle = Object.fromEntries(indents.map((name) => [name, attrs[name]]));
    const ofList = now.numPr && lists.lookOf(now.numPr);
    return { ...ofStyle, ...ofList, _originalFormatting: said && without(said, indents) };
  }
  if (!said) return;
  // A style takes the place of what the paragraph said itself.
  if (was.styleId !== now.styleId) {
    const { attrs } = plainLine(now.styleId ?? undefined, readStyles());
    const ofNumber = Object.entries(attrs).filter(([name]) => /^(numPr|list)/.test(name));
    const number = now.numPrFromStyle && !attrs.numPr ? Object.fromEntries(ofNumber) : {};
    return { ...number, _originalFormatting: without(said, formats) };
  }
  const changed = indents.filter((name) => was[name] !== now[name] && said[name] !== now[name]);
  if (changed.length === 0) return;
  return {
    _originalFormatting: { ...said, ...Object.fromEntries(changed.map((name) => [name, now[name] ?? 0])) }
  };
}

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

const without = (said: ParagraphFormatting, names: readonly string[]) =>
  Object.fromEntries(Object.entries(said).filter(([name]) => !names.includes(name)));

type Line = { line: Node; at: number };

/** The paragraphs that the other version of the document doesn't have as they are. */
function changedLines(doc: Node, other: Node): Line[] {
  const lines: Line[] = [];
  const compare = (parent: Node, start: number, others: Node[]) => {
    const known = new Set(others.flatMap(({ children }) => children));
    parent.forEach((child, offset) => {
      if (known.has(child)) return;
      if (child.type.name === 'paragraph') lines.push({ line: child, at: start + offset });
      else if (!child.isTextblock) compare(child, start + offset + 1, [...known]);
    });
  };
  compare(doc, 0, [other]);
  return lines;
}
