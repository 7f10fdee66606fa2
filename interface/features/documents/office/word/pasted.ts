import { schema } from '@eigenpal/docx-editor-core/prosemirror';
import { DOMParser, DOMSerializer, Fragment, Slice, type Mark, type Node } from 'prosemirror-model';
import { Plugin, type EditorState } from 'prosemirror-state';
import type { DocumentLists } from './document-lists.ts';
import { listsAsLines } from './pasted-lists.ts';
import { forControl } from './line-controls.ts';
import { blankLine, dressed, forPages, type Styles } from './pasted-look.ts';
import { fontsIn } from './typed-text.ts';

/**
 * What is pasted looks at once as it will when the saved file is opened again. Pasted into the document in which it was
 * copied, it keeps all that the clipboard knows nothing of, such as the number of a note.
 */
export function pasting(lists: DocumentLists, readStyles: () => Styles) {
  let copied: { id: string; slice: Slice } | undefined;
  let source: 'copy' | 'page' | undefined;
  return new Plugin({
    props: {
      transformCopied(selected) {
        const slice = withoutOpenBoxes(selected);
        copied = { id: crypto.randomUUID(), slice };
        return slice;
      },
      clipboardSerializer: new (class extends DOMSerializer {
        override serializeFragment(...input: Parameters<DOMSerializer['serializeFragment']>) {
          const copy = super.serializeFragment(...input);
          (copy.firstChild as HTMLElement | null)?.setAttribute?.('data-copy', copied!.id);
          return copy;
        }
      })(DOMSerializer.nodesFromSchema(schema), DOMSerializer.marksFromSchema(schema)),
      clipboardTextSerializer: textOf,
      clipboardTextParser(text, { parent }, _isPlain, { state }) {
        const marks = state.storedMarks ?? state.selection.$from.marks();
        return linesAs(parent, text, marks.length > 0 ? marks : fontsIn(parent, readStyles()));
      },
      transformPastedHTML(html) {
        source = copied && html.includes(copied.id) ? 'copy' : 'page';
        return source === 'page' ? listsAsLines(html) : html;
      },
      clipboardParser: new DOMParser(schema, [
        blankLine,
        // Of a text box from elsewhere the library would save the frame alone, so its text stands in the document.
        ...DOMParser.fromSchema(schema)
          .rules.filter((rule) => !('node' in rule && rule.node === 'textBox'))
          .map(forPages)
      ]),
      transformPasted(slice, { state }) {
        const from = source;
        source = undefined;
        const { $from } = state.selection;
        if (from === 'copy')
          return forControl(withListApart(withoutTaken(copied!.slice, state), state), $from);
        if (from !== 'page') return forControl(slice, $from);
        const { styleId } = $from.parent.attrs;
        return forControl(withListApart(dressed(slice, styleId, lists, readStyles()), state), $from);
      }
    }
  });
}

// ---- Text without a format

/** What a paragraph has for itself alone; one that is made of it lacks this. */
export const ownOnly = {
  paraId: null,
  textId: null,
  bookmarks: null,
  sectionBreakType: null,
  _sectionProperties: null,
  _originalRunBoundaries: null,
  pageBreakBefore: null,
  renderedPageBreakBefore: null,
  pPrIns: null,
  pPrDel: null,
  pPrChange: null
};

/** Lines of plain text go on as if they were typed there. */
function linesAs({ attrs }: Node, text: string, marks: readonly Mark[]) {
  const lines = text.replace(/(\r\n?|\n)$/, '').split(/\r\n?|\n/);
  const paragraphs = lines.map((line) => {
    const parts = line.split(/(\t)/).filter(Boolean);
    const content = parts.map((part) =>
      part === '\t' ? schema.nodes.tab!.create(null, null, marks) : schema.text(part, marks)
    );
    return schema.nodes.paragraph!.create({ ...attrs, ...ownOnly }, content);
  });
  return new Slice(Fragment.from(paragraphs), 1, 1);
}

const signs: Record<string, string> = { tab: '\t', hardBreak: '\n' };
const textOf = ({ content }: Slice) =>
  content.textBetween(
    0,
    content.size,
    '\n',
    ({ type, attrs }) => signs[type.name] ?? attrs.displayText ?? ''
  );

// ---- Copies

/** Notes, comments and ends of sections that still stand elsewhere keep their place: only the text is copied. */
export function withoutTaken(slice: Slice, { doc, selection: { from, to } }: EditorState) {
  const paragraphs = new Set<string>();
  const marks: Mark[] = [];
  const note = (node: Node) => {
    paragraphs.add(node.attrs.paraId);
    marks.push(...node.marks.filter(({ type }) => /^(footnoteRef|comment)$/.test(type.name)));
  };
  doc.nodesBetween(0, from, note);
  doc.nodesBetween(to, doc.content.size, note);
  return mapSlice(slice, (node) => {
    if (node.isText) return node.mark(node.marks.filter((mark) => !mark.isInSet(marks)));
    const { paraId, pageBreakBefore } = node.attrs;
    if (!paragraphs.has(paraId)) return node;
    return node.type.create({ ...node.attrs, ...ownOnly, pageBreakBefore }, node.content, node.marks);
  });
}

/** Of a text box in which the selection begins or ends only words were copied, not its frame. */
export function withoutOpenBoxes({ content, openStart, openEnd }: Slice): Slice {
  const { firstChild: first, lastChild: last } = content;
  if (openStart > 0 && first?.type.name === 'textBox') {
    const isAlone = first === last && openEnd > 0;
    const opened = first.content.append(content.cut(first.nodeSize));
    return withoutOpenBoxes(new Slice(opened, openStart - 1, isAlone ? openEnd - 1 : openEnd));
  }
  if (openEnd > 0 && last?.type.name === 'textBox') {
    const opened = content.cut(0, content.size - last.nodeSize).append(last.content);
    return new Slice(opened, openStart, openEnd - 1);
  }
  return new Slice(content, openStart, openEnd);
}

function mapSlice({ content, openStart, openEnd }: Slice, change: (node: Node) => Node) {
  const map = (fragment: Fragment): Fragment =>
    Fragment.from(fragment.content.map((node) => change(node.isText ? node : node.copy(map(node.content)))));
  return new Slice(map(content), openStart, openEnd);
}

/** The text around the cursor would take in the first and the last line, and the list would lose them. */
function withListApart({ content, openStart, openEnd }: Slice, { selection: { $from, $to } }: EditorState) {
  const isListed = (line: Node | null) => Boolean(line?.attrs.numPr);
  const isAlone = content.childCount === 1 && $from.parent.content.size > 0;
  const isLast = $to.parentOffset === $to.parent.content.size;
  return new Slice(
    content,
    isListed(content.firstChild) && !isAlone ? 0 : openStart,
    isListed(content.lastChild) && !isAlone && !isLast ? 0 : openEnd
  );
}
