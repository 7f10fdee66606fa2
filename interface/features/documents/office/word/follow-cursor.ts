import { findLineElementAtPosition } from '@eigenpal/docx-editor-core/prosemirror/utils/visualLineNavigation';
import type { DocxEditorRef } from '@eigenpal/docx-editor-react';
import { Plugin } from 'prosemirror-state';

/**
 * Whoever types, or moves the cursor by keys, sees it. The library leaves the pages where they are, and puts them back there
 * until the frame after each layout: only then they can be moved.
 */
export function followCursor(host: HTMLElement, readEditor: () => DocxEditorRef | null) {
  const readLayout = () => readEditor()?.getEditorRef()?.getLayout();
  let paints = 0;
  let isDrawn = true;
  let isStill = true;
  let isAsked = false;
  let isByKey = false;

  function show() {
    const view = readEditor()?.getEditorRef()?.getView();
    if (!isAsked || !isStill || !view) return;
    // What was typed in the meantime is still to come.
    isAsked = !isDrawn;
    // Of pages far away only the cursor is drawn.
    const line = findLineElementAtPosition(host, view.state.selection.head);
    (line ?? host.querySelector('[data-testid="caret"]'))?.scrollIntoView({ block: 'nearest' });
  }

  host.addEventListener('painter:painted', () => {
    const paint = (paints += 1);
    const before = readLayout();
    isDrawn = true;
    isStill = false;
    const wait = () => {
      if (readLayout() === before) requestAnimationFrame(wait);
      else setTimeout(end);
    };
    const end = () => {
      if (paint !== paints) return;
      isStill = true;
      show();
    };
    requestAnimationFrame(wait);
  });

  host.addEventListener('mousedown', () => (isByKey = false), { capture: true });

  return new Plugin({
    props: {
      handleDOMEvents: {
        keydown: (_, { key, ctrlKey, metaKey }) => {
          isByKey = !((ctrlKey || metaKey) && key.toLowerCase() === 'a');
        }
      }
    },
    view: () => ({
      update({ state }, { doc, selection }) {
        if (state.doc !== doc) isDrawn = isStill = false;
        // Who dresses a long text may be reading its other end.
        const isMoved = isByKey && !state.selection.eq(selection);
        if (!isMoved && state.doc.content.size === doc.content.size) return;
        isByKey = false;
        isAsked = true;
        show();
      }
    })
  });
}
