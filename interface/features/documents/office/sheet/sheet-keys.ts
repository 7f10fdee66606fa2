import { IMarkSelectionService } from '@univerjs/preset-sheets-core';
import type { FUniver, Injector } from '@univerjs/presets';

type Workbook = NonNullable<ReturnType<FUniver['getActiveWorkbook']>>;

/** Keys that every sheet program has, and the library doesn't. */
export function useSheetKeys(host: HTMLElement, injector: Injector, book: Workbook) {
  const marks = injector.get(IMarkSelectionService);
  const answer = (event: KeyboardEvent) => {
    if (book.isCellEditing()) return;
    if (event.key === 'Home' && (event.ctrlKey || event.metaKey) && !event.shiftKey) {
      const sheet = book.getActiveSheet();
      sheet.getRange(0, 0).activate();
      sheet.scrollToCell(0, 0);
      event.preventDefault();
    }
    // First the frame around what was copied goes, and only then the full screen.
    if (event.key === 'Escape' && marks.getShapeMap().size) {
      marks.removeAllShapes();
      event.preventDefault();
    }
  };
  // Before the library, which takes that frame away and lets the key go on.
  host.addEventListener('keydown', answer, { capture: true });
}
