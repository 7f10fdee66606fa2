import { NodeSelection, Plugin, PluginKey, TextSelection } from 'prosemirror-state';
import { DOMSerializer, type Mark, type Node } from 'prosemirror-model';
import { AddMarkStep, RemoveMarkStep, type Step } from 'prosemirror-transform';
import type { EditorView } from 'prosemirror-view';
import { keepMark } from '#documents/word/shown-word.ts';

/** Text boxes are shown, but the library doesn't save what is typed there: nobody may lose it. */
export const textBoxGuard = (onrefused: () => void) => {
  const kept = new PluginKey('textBoxGuard');
  return new Plugin({
    key: kept,
    filterTransaction: (transaction) => {
      if (transaction.getMeta(kept) || transaction.getMeta('history$')) return true;
      const { steps, docs, doc } = transaction;
      const isRefused =
        (steps.length > 0 && steps.every((step, index) => isLookOfBox(step, docs[index]!))) ||
        steps.some((step, index) => changesBox(step, docs[index]!, docs[index + 1] ?? doc));
      if (isRefused && !transaction.getMeta('appendedTransaction')) onrefused();
      return !isRefused;
    },
    /** Where all of the text gets another look, its boxes keep theirs. */
    appendTransaction(transactions, _before, { tr }) {
      if (transactions.some((one) => one.getMeta(kept) || one.getMeta('history$'))) return null;
      for (const { steps, docs } of transactions.toReversed())
        for (const [index, step] of [...steps.entries()].reverse())
          if (isLookOfBox(step, docs[index]!)) tr.step(step.invert(docs[index]!));
      return tr.docChanged ? tr.setMeta(kept, true) : null;
    }
  });
};

const isLookOfBox = (step: Step, doc: Node) =>
  (step instanceof AddMarkStep || step instanceof RemoveMarkStep) && isInTextBox(doc, step.from);

/**
 * Whether a step changes the text of a box, or brings in a piece of one: the file would have all of that box there. A line
 * in front of a box is selected up to the start of its text, and may go.
 */
function changesBox(step: Step, before: Node, after: Node) {
  let isChanged = false;
  step.getMap().forEach((start, end, newStart, newEnd) => {
    const [first, last] = [textBoxAt(before, start), textBoxAt(before, end)];
    const isKept = (box: Node | undefined, place: number) =>
      !box || textBoxAt(after, place)?.content.eq(box.content);
    isChanged ||= Boolean(first && last) || !isKept(first, newStart) || !isKept(last, newEnd);
    after.nodesBetween(newStart, newEnd, (node) => {
      if (node.type.name === 'textBox') isChanged ||= isPieceOfBox(node, before);
    });
  });
  return isChanged;
}

function isPieceOfBox(box: Node, doc: Node) {
  const own: Node[] = [];
  doc.descendants((node) => {
    if (node.type.name === 'textBox' && node.attrs.textBoxId === box.attrs.textBoxId) own.push(node);
    return !node.isTextblock;
  });
  return own.length > 0 && own.every(({ textContent }) => textContent !== box.textContent);
}

/**
 * Notes below the text are documents of their own: the library takes a place in them for one at the beginning of the
 * text. Who clicks there must not go on typing anywhere else either.
 */
export const noteGuard = (host: HTMLElement, onrefused: () => void) =>
  new Plugin({
    view: ({ dom }) => {
      const events = ['mousedown', 'mousemove', 'dblclick', 'contextmenu'] as const;
      const keepOut = (event: MouseEvent) => {
        const { target } = event;
        if (!(target instanceof Element && target.closest('.layout-footnote-area'))) return;
        event.stopPropagation();
        if (event.type === 'mousemove') return;
        event.preventDefault();
        if (event.type !== 'mousedown') return;
        dom.blur();
        onrefused();
      };
      for (const name of events) host.addEventListener(name, keepOut, true);
      return {
        destroy() {
          for (const name of events) host.removeEventListener(name, keepOut, true);
        }
      };
    }
  });

/** A chart can be moved and deleted. What is typed or pasted while it is selected goes behind it, not in its place. */
export const chartGuard = () =>
  new Plugin({
    props: {
      handleKeyDown(view, { key, ctrlKey, metaKey }) {
        const isTyping = ctrlKey || metaKey ? false : key.length === 1 || /^(Enter|Process)$/.test(key);
        if (isTyping) goBehindChart(view);
        return false;
      },
      handlePaste(view) {
        goBehindChart(view);
        return false;
      }
    }
  });

function goBehindChart({ state, dispatch }: EditorView) {
  const { selection, doc, tr } = state;
  const isChart = selection instanceof NodeSelection && String(selection.node.attrs.alt).startsWith(keepMark);
  if (isChart) dispatch(tr.setSelection(TextSelection.create(doc, selection.to)));
}

/**
 * What is typed is read back from the page into which the browser writes it, with all that stands beside it. How the
 * library shows there that words have a comment, or are hidden, would count as a new look of these words: they would be
 * written anew, without their comment, and deleted ones would be back.
 */
export const plainMarks = () =>
  new Plugin({ props: { markViews: { comment: withoutLook, hidden: withoutLook } } });

function withoutLook(mark: Mark) {
  const { dom, contentDOM } = DOMSerializer.renderSpec(document, mark.type.spec.toDOM!(mark, true));
  const element = dom as HTMLElement;
  element.removeAttribute('style');
  return { dom: element, contentDOM };
}

/** What is typed among words that were deleted under tracking is new text: it must not go with them. */
export const plainAmongDeleted = () =>
  new Plugin({
    appendTransaction: (_transactions, _before, { selection, storedMarks, tr }) => {
      const marks = storedMarks ?? selection.$from.marks();
      const plain = marks.filter(({ type }) => type.name !== 'deletion');
      return selection.empty && plain.length < marks.length ? tr.setStoredMarks(plain) : null;
    }
  });

/** The lines of a table can be moved. Who only clicks on one moves nothing, but the library would round all widths. */
export function tableLineGuard() {
  let pressed: MouseEvent | undefined;
  let isClick = false;
  const press = (event: MouseEvent) => {
    const isLine =
      event.target instanceof Element && event.target.closest('[class*=layout-table-][class*=-handle]');
    pressed = isLine ? event : undefined;
  };
  const release = ({ clientX, clientY }: MouseEvent) => {
    isClick = pressed?.clientX === clientX && pressed.clientY === clientY;
    // The library hears of it right afterwards.
    if (isClick) setTimeout(() => (isClick = false));
  };
  // On a slow machine the user types before that.
  const type = () => (isClick = false);
  return new Plugin({
    filterTransaction: ({ docChanged }) => !(isClick && docChanged),
    view: () => {
      window.addEventListener('mousedown', press, true);
      window.addEventListener('mouseup', release, true);
      window.addEventListener('keydown', type, true);
      return {
        destroy() {
          window.removeEventListener('mousedown', press, true);
          window.removeEventListener('mouseup', release, true);
          window.removeEventListener('keydown', type, true);
        }
      };
    }
  });
}

/** Where typing can begin: the first text outside of boxes. */
export function firstTextPlace(doc: Node) {
  let place: number | undefined;
  doc.descendants((node, position) => {
    if (node.isTextblock && node.type.name !== 'textBox') place ??= position + 1;
    return place === undefined && node.type.name !== 'textBox';
  });
  return place;
}

export const isInTextBox = (doc: Node, position: number) => textBoxAt(doc, position) !== undefined;

function textBoxAt(doc: Node, position: number) {
  const place = doc.resolve(Math.min(position, doc.content.size));
  for (let depth = place.depth; depth > 0; depth--) {
    if (place.node(depth).type.name === 'textBox') return place.node(depth);
  }
  return undefined;
}

/** Leads out of the text. The library would select the whole paragraph, and the next letter replace it. */
export const escapeToTools = (host: HTMLElement) =>
  new Plugin({
    props: {
      handleDOMEvents: {
        keydown(_view, { key, isComposing }) {
          if (key !== 'Escape' || isComposing) return false;
          const tools = host.closest('[data-panel]')?.querySelector<HTMLElement>('[role=toolbar]');
          // The library brings the focus back at first.
          setTimeout(() => tools?.focus());
          return true;
        }
      }
    }
  });
