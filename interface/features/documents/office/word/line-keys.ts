import {
  findLineElementAtPosition,
  findPositionOnLineAtClientX,
  getCaretClientX
} from '@eigenpal/docx-editor-core/prosemirror/utils/visualLineNavigation';
import type { DocxEditorRef } from '@eigenpal/docx-editor-react';
import type { Node } from 'prosemirror-model';
import { Plugin, TextSelection, type EditorState, type Selection } from 'prosemirror-state';
import { cellAround, CellSelection, findTable, inSameTable } from 'prosemirror-tables';

/**
 * Leads up and down by the lines as they are drawn. The library would go on from the line to which the last arrow has led,
 * also after a click or a paste, so that somebody could cut out a text that he never chose.
 */
export function lineKeys(host: HTMLElement, readEditor: () => DocxEditorRef) {
  let last: { selection: Selection; line: HTMLElement; x: number } | undefined;
  let isDrawn = true;
  return new Plugin({
    props: {
      handleDOMEvents: {
        keydown(view, event) {
          const { key, shiftKey, ctrlKey, metaKey, altKey, isComposing } = event;
          if (!/^Arrow(Up|Down)$/.test(key) || ctrlKey || metaKey || altKey || isComposing) return false;
          event.preventDefault();
          if (!isDrawn) readEditor().getEditorRef()?.relayout();

          const { state } = view;
          const head = headOf(state.selection);
          const known = last?.selection === state.selection && last.line.isConnected ? last : undefined;
          const line = known?.line ?? findLineElementAtPosition(host, head);
          if (!line) {
            readEditor().getEditorRef()?.scrollToPosition(head);
            return true;
          }
          const x = known?.x ?? getCaretClientX(host, head) ?? line.getBoundingClientRect().left;
          const step = key === 'ArrowUp' ? -1 : 1;
          const table = shiftKey && tableAt(state.doc, anchorOf(state.selection));
          const isWithin = (one: HTMLElement) => !shiftKey || tableAt(state.doc, startOf(one)) === table;
          const next = lineBeside(linesIn(host, line), line, step, x, isWithin);
          const place = findPositionOnLineAtClientX(next ?? line, next ? x : step * farAway) ?? head;
          view.dispatch(state.tr.setSelection(selectTo(state, place, shiftKey)));
          last = { selection: view.state.selection, line: next ?? line, x };
          last.line.scrollIntoView({ block: 'nearest' });
          return true;
        }
      }
    },
    view: () => ({
      update({ state }, before) {
        if (state.doc === before.doc) return;
        isDrawn = false;
        requestAnimationFrame(() => (isDrawn = true));
      }
    })
  });
}

/** Of the first line the arrow leads to the start, of the last one to the end. */
const farAway = 100_000;

const row = '.layout-table-row';

/** Nobody can write in text boxes and notes, but words there can be chosen. */
const linesIn = (host: HTMLElement, current: HTMLElement) =>
  [...host.querySelectorAll<HTMLElement>('.layout-page-content .layout-line')].filter(
    (line) => line === current || !line.closest('.layout-textbox, .layout-footnote-area')
  );

const startOf = (line: HTMLElement) => {
  const first = line.querySelector<HTMLElement>('[data-pm-start]');
  return Number((first ?? line.closest<HTMLElement>('.layout-paragraph'))?.dataset.pmStart);
};

function lineBeside(
  lines: HTMLElement[],
  from: HTMLElement,
  step: 1 | -1,
  x: number,
  isWithin: (line: HTMLElement) => boolean
) {
  const at = lines.indexOf(from);
  const ahead = step > 0 ? lines.slice(at + 1) : lines.slice(0, at).reverse();
  const next = ahead.find(
    (line) =>
      !isInCellBeside(line, from) &&
      // A table repeats its head on each page.
      (startOf(line) - startOf(from)) * step >= 0 &&
      isWithin(line)
  );
  let around: Element | null | undefined = next?.closest(row);
  let entered: Element | undefined;
  while (around && !around.contains(from)) {
    entered = around;
    around = around.parentElement!.closest(row);
  }
  if (!entered) return next;
  const distanceOf = (cell: Element) => {
    const { left, right } = cell.getBoundingClientRect();
    return Math.max(left - x, x - right, 0);
  };
  const firsts = [...entered.children].flatMap((cell) => {
    const line = ahead.find((one) => cell.contains(one));
    return line ? [{ line, distance: distanceOf(cell) }] : [];
  });
  return firsts.sort((one, other) => one.distance - other.distance)[0]?.line;
}

function isInCellBeside(line: Element, from: Element) {
  let common = from.closest(row);
  while (common && !common.contains(line)) common = common.parentElement!.closest(row);
  return common !== null && ![...common.children].some((cell) => cell.contains(line) && cell.contains(from));
}

const headOf = (selection: Selection) =>
  selection instanceof CellSelection ? selection.$headCell.pos + 2 : selection.head;
const anchorOf = (selection: Selection) =>
  selection instanceof CellSelection ? selection.$anchorCell.pos + 2 : selection.anchor;

const tableAt = (doc: Node, place: number) => findTable(doc.resolve(place))?.pos;

function selectTo({ doc, selection }: EditorState, place: number, isExtended: boolean): Selection {
  const $head = doc.resolve(place);
  if (!isExtended) return TextSelection.near($head);
  const $anchor = doc.resolve(anchorOf(selection));
  const [first, last] = [cellAround($anchor), cellAround($head)];
  const areCells = first && last && first.pos !== last.pos && inSameTable(first, last);
  return areCells ? new CellSelection(first, last) : TextSelection.between($anchor, $head);
}
