import {
  DeviceInputEventType,
  ExpandSelectionCommand,
  IEditorBridgeService,
  IRefSelectionsService,
  KeyCode,
  MoveSelectionCommand,
  SetCellEditVisibleArrowOperation
} from '@univerjs/preset-sheets-core';
import {
  Direction,
  DOCS_NORMAL_EDITOR_UNIT_ID_KEY,
  IUniverInstanceService,
  type DocumentDataModel,
  type FUniver,
  type Injector,
  type Workbook
} from '@univerjs/presets';

const keys = {
  [Direction.UP]: KeyCode.ARROW_UP,
  [Direction.RIGHT]: KeyCode.ARROW_RIGHT,
  [Direction.DOWN]: KeyCode.ARROW_DOWN,
  [Direction.LEFT]: KeyCode.ARROW_LEFT
};
const choosing = [MoveSelectionCommand.id, ExpandSelectionCommand.id];
const awaitsCell = /[=(,+\-*/^&<>:!]$/;

/**
 * In a formula an arrow key chooses a cell, for the library also behind "=B2*18%" or in place of a typed "=A1". There it
 * ends the entry, as in every other cell.
 */
export function useFormulaArrows(injector: Injector, univer: FUniver) {
  const editors = injector.get(IUniverInstanceService);
  const bridge = injector.get(IEditorBridgeService);
  const written = () =>
    editors.getUnit<DocumentDataModel>(DOCS_NORMAL_EDITOR_UNIT_ID_KEY)?.getBody()?.dataStream.trimEnd() ?? '';
  /** What an arrow has chosen, the next one goes on choosing. */
  let typed = '';
  univer.addEvent(univer.Event.CommandExecuted, ({ id }) => {
    if (/^doc\.command\.(?:insert|delete)/.test(id)) typed = written();
  });
  univer.addEvent(univer.Event.BeforeCommandExecute, (event) => {
    if (!choosing.includes(event.id) || event.params?.extra !== 'formula-editor' || typed !== written())
      return;
    if (awaitsCell.test(typed)) {
      typed = '';
      return chooseBeside(event.params);
    }
    event.cancel = true;
    bridge.disableForceKeepVisible();
    univer.syncExecuteCommand(SetCellEditVisibleArrowOperation.id, {
      visible: false,
      eventType: DeviceInputEventType.Keyboard,
      keycode: keys[event.params.direction as Direction],
      isShift: event.id === ExpandSelectionCommand.id
    });
  });

  /**
   * The first arrow leads away from the cell with the formula. The library would go on from the last one that the formula
   * names; without any it moves the cursor itself, and what is typed next gets into another column.
   */
  function chooseBeside(params: { fromCurrentSelection?: boolean }) {
    const { unitId, sheetId, row, column } = bridge.getEditLocation()!;
    if (editors.getUnit<Workbook>(unitId)?.getActiveSheet().getSheetId() !== sheetId) return;
    const range = { startRow: row, endRow: row, startColumn: column, endColumn: column };
    const cell = { ...range, actualRow: row, actualColumn: column, isMerged: false, isMergedMainCell: false };
    const chosen = injector.get(IRefSelectionsService).getWorkbookSelections(unitId);
    chosen.setSelectionsOfWorksheet(sheetId, [{ range, primary: cell, style: null }]);
    params.fromCurrentSelection = false;
  }
}
