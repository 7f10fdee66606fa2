import {
  KeyCode,
  MoveSelectionCommand,
  MoveSelectionEnterAndTabCommand,
  SheetsSelectionsService
} from '@univerjs/preset-sheets-core';
import { Rectangle, type FUniver, type Injector, type IRange } from '@univerjs/presets';

type Workbook = NonNullable<ReturnType<FUniver['getActiveWorkbook']>>;

/**
 * Who has filled a row by Tab goes on below its first cell by Enter. The library leads there also from a cell that was
 * clicked meanwhile, and what is typed next takes the place of something else.
 */
export function useTabRuns(injector: Injector, univer: FUniver, book: Workbook) {
  const selections = injector.get(SheetsSelectionsService);
  const placeOf = ({ startRow, startColumn }: IRange) =>
    `${book.getActiveSheet().getSheetId()} ${startRow} ${startColumn}`;
  let first: IRange | undefined;
  let reached = '';
  univer.addEvent(univer.Event.BeforeCommandExecute, (event) => {
    if (event.id !== MoveSelectionEnterAndTabCommand.id) return;
    const [{ range, primary } = {}, another] = selections.getCurrentSelections();
    // Within chosen cells both keys go from one to the next.
    if (another || !range || !primary || !Rectangle.equals(range, primary)) return;
    event.cancel = true;
    const { keycode, direction } = event.params as { keycode: KeyCode; direction: number };
    if (placeOf(range) !== reached) first = undefined;
    if (keycode === KeyCode.TAB) first ??= range;
    else {
      if (first) book.getActiveSheet().getRange(first).activate();
      first = undefined;
    }
    void univer.executeCommand(MoveSelectionCommand.id, { direction }).then(() => {
      reached = placeOf(selections.getCurrentLastSelection()!.range);
    });
  });
}
