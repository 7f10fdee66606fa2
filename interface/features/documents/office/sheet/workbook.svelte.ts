import {
  IFunctionService,
  ILayoutService,
  InsertTextCommand,
  SetRangeValuesCommand,
  SheetsSelectionsService,
  UniverSheetsCorePreset
} from '@univerjs/preset-sheets-core';
import {
  CellValueType,
  createUniver,
  type FUniver,
  type ICellData,
  type IRange,
  type IWorkbookData,
  type Nullable
} from '@univerjs/presets';
import { foldLetters } from '#domain/search-text.ts';
import { valueOf } from '#documents/sheets/change-cells.ts';
import { plainSheet } from '#documents/sheets/read-workbook.ts';
import type { Move, Shift } from '#documents/sheets/references.ts';
import { reportFailure } from '#core/failures.ts';
import type { Edits } from '../../edits.svelte.ts';
import { runEngine } from '../engines.ts';
import { menusGone } from '../menus-gone.ts';
import { nameAddressBox, useAddressBox } from './address-box.ts';
import { CalculatedFormats } from './calculated-formats.ts';
import { plainCell, readCellLook, type CellLook } from './cell-look.ts';
import { gatherRanges } from './calculation/index.ts';
import { calculation } from './calculation/large-ranges.ts';
import { fillSelection } from './fill-selection.ts';
import './filled-days.ts';
import { useFilteredRows } from './filtered-rows.ts';
import { useFormulaArrows } from './formula-arrows.ts';
import { hasFormulaHelp, libraryTexts } from './library-texts.ts';
import { localFormats, localStyles, localWriting, numberSigns, stylesInFile } from './local-writing.ts';
import { usePastedCells } from './pasted-cells.ts';
import { useSheetKeys } from './sheet-keys.ts';
import { fitNumbers, keepRoom } from './sheet-size.ts';
import { noteShift, removeWhole } from './shifts.ts';
import { useTabRuns } from './tab-runs.ts';
import { keepWords, useTypedCells, writeAsInFiles } from './typed-cells.ts';

type Workbook = NonNullable<ReturnType<FUniver['getActiveWorkbook']>>;
export type SheetTab = { id: string; name: string };
type Found = { sheetId: string; row: number; column: number };

/** What the library does by itself, such as calculating, is nobody's edit, nor is room for more cells. */
const ownWork =
  /formula|calculat|selection|scroll|zoom|editor|activate|render|permission|dependency|(?:row|column)-count/i;
const typing = /^doc\.command\.(insert|delete|ime|cut|inner-paste)/;
const cellsWritten = 'sheet.mutation.set-range-values';
/** The field in which a cell is written comes or goes. */
const cellShown = 'sheet.operation.set-cell-edit-visible';
const cellsDragged = 'sheet.command.move-range-confirm';
/** A large workbook calculates for seconds; beyond this it won't end. */
const longestCalculation = 60_000;
/** Such moves can't be repeated in the file's charts and rules. */
const refused = /^sheet\.command\.(move-rows|move-cols|move-columns|sort)/;
/** Behind "1." it would begin a list, as in a letter, and the number would be missing in the cell's text. */
const listBegun = 'doc.command.after-space';
/** In pixels; a hand isn't still when it clicks. */
const shortestDrag = 4;

/** The open workbook: what tools, tabs and sums show of it, and what the user does to it. */
export class OpenWorkbook {
  readonly #edits: Edits;
  readonly #original: Uint8Array;
  readonly #shifts: (Shift | Move)[] = [];
  #univer?: FUniver;
  #book?: Workbook;
  #layout?: ILayoutService;
  #selections?: SheetsSelectionsService;
  #formats: ReturnType<typeof localFormats> = new Map();

  isReady = $state(false);
  look = $state.raw<CellLook>(plainCell);
  tabs = $state.raw<SheetTab[]>([]);
  activeId = $state('');
  /** Where the user is and what stands there, for those who hear it. */
  heard = $state('');
  sums = $state.raw<{ count: number; sum: number; numbers: number }>({ count: 0, sum: 0, numbers: 0 });
  zoom = $state(1);
  hasOldResults = $state(false);

  isFinding = $state(false);
  isSearching = false;
  searched = $state('');
  matches = $state.raw<Found[]>([]);
  currentMatch = $state(0);
  container?: HTMLElement;

  constructor(original: Uint8Array, edits: Edits) {
    this.#original = original;
    this.#edits = edits;
  }

  /** Draws the workbook into an element, and answers how it is taken away again. */
  draw(host: HTMLElement, data: IWorkbookData) {
    this.container = host;
    this.#formats = localFormats(data);
    this.#watchDragging(host);
    const { univer, univerAPI } = createUniver({
      ...libraryTexts(),
      presets: [
        UniverSheetsCorePreset({
          container: host,
          header: true,
          toolbar: false,
          footer: false,
          contextMenu: false,
          // From the last row it would go on in the first one, and so on: far from what anybody sees.
          sheets: { allowArrowKeyWrapOnSheetBoundary: false },
          formula: { functionScreenTips: hasFormulaHelp() }
        })
      ]
    });
    this.#univer = univerAPI;
    const injector = univer.__getInjector();
    this.#layout = injector.get(ILayoutService);
    const book = univerAPI.createWorkbook({
      ...data,
      locale: localWriting().locale,
      styles: localStyles(data.styles)
    });
    this.#book = book;
    this.#selections = injector.get(SheetsSelectionsService);
    useFilteredRows(injector);
    useTypedCells(injector);
    usePastedCells(injector, book.getWorkbook());
    useSheetKeys(host, injector, book);
    useFormulaArrows(injector, univerAPI);
    useTabRuns(injector, univerAPI, book);
    useAddressBox(host, univerAPI, book, () => this.#layout?.focus(book.getId()));
    // The library guesses it by the words around the pivot table, and so finds other figures than the file has.
    injector.get(IFunctionService).unregisterExecutors('GETPIVOTDATA');
    gatherRanges(injector.get(IFunctionService));

    calculation.hasOldResults = false;
    const formats = new CalculatedFormats();
    univerAPI.addEvent(univerAPI.Event.BeforeCommandExecute, (event) => {
      // Whoever clicks on the border of a chosen cell means no move into the next one.
      const isNoMove = event.id === cellsDragged && !this.#isDragging;
      const isRefused = refused.test(event.id) || event.id === listBegun;
      if (isRefused || isNoMove) event.cancel = true;
      removeWhole(event.id, event.params);
      if (event.id === InsertTextCommand.id) writeAsInFiles(injector, event.params);
      if (event.id === cellShown && !event.params.visible) keepWords(injector);
      if (event.id === SetRangeValuesCommand.id) fillSelection(injector, book.getWorkbook(), event.params);
      if (event.id === cellsWritten && event.options?.applyFormulaCalculationResult)
        formats.keepOthers(event.params);
    });
    univerAPI.addEvent(univerAPI.Event.CommandExecuted, ({ id, params, options }) => {
      if (id === cellsWritten && !options?.fromFormula) {
        formats.noteWritten(params);
        keepRoom(univerAPI, params);
      }
      // Also results, once somebody has changed what they come from.
      if (id === cellsWritten && (!options?.fromFormula || this.#edits.count)) fitNumbers(univerAPI, params);
      noteShift(this.#shifts, id, params);
      this.hasOldResults = calculation.hasOldResults;
      const isEdit = id.startsWith('sheet.mutation.') && !ownWork.test(id) && !options?.fromFormula;
      if (isEdit && this.isReady) {
        this.#edits.add();
        void this.focus();
      }
      if (typing.test(id)) this.#edits.isTyping = book.isCellEditing();
      else if (id === cellShown && !book.isCellEditing()) this.#edits.isTyping = false;
      if (isEdit || id.includes('selection') || id.includes('activ')) this.#readSoon();
    });
    univerAPI.addEvent(univerAPI.Event.LifeCycleChanged, ({ stage }) => {
      if (stage === univerAPI.Enum.LifecycleStages.Rendered) requestAnimationFrame(() => this.#begin());
    });
    return () => univer.dispose();
  }

  #isDragging = false;
  #watchDragging(host: HTMLElement) {
    let pressed: PointerEvent | undefined;
    const press = (event: PointerEvent) => {
      pressed = event;
      this.#isDragging = false;
    };
    const move = ({ clientX, clientY }: PointerEvent) => {
      const way = pressed && Math.hypot(clientX - pressed.clientX, clientY - pressed.clientY);
      if (way && way >= shortestDrag) this.#isDragging = true;
    };
    host.addEventListener('pointerdown', press, { capture: true });
    host.addEventListener('pointermove', move, { capture: true });
  }

  #begin() {
    if (!this.container?.isConnected) return;
    this.isReady = true;
    nameAddressBox(this.container);
    this.#read();
  }

  /** A tool that was pressed has the focus, but what is typed next belongs into the cells. */
  async focus() {
    const isWriting = () => document.activeElement?.matches('input, [contenteditable=true]');
    if (isWriting() || !(await menusGone()) || isWriting()) return;
    if (this.container?.isConnected) this.#layout?.focus(this.#book?.getId());
  }

  #isReading = false;
  /** One action brings dozens of such notices. */
  #readSoon() {
    if (this.#isReading) return;
    this.#isReading = true;
    requestAnimationFrame(() => {
      this.#isReading = false;
      this.#read();
    });
  }

  #read() {
    const book = this.#book;
    if (!book || !this.container?.isConnected) return;
    const sheet = book.getActiveSheet();
    this.activeId = sheet.getSheetId();
    this.tabs = book
      .getSheets()
      .filter((one) => !one.isSheetHidden())
      .map((one) => ({ id: one.getSheetId(), name: one.getSheetName() }));
    const { range } = this;
    if (!range) return;
    this.look = readCellLook(range);
    this.heard = `${range.getA1Notation()} ${range.getDisplayValue()}`;
    this.sums = this.#sum(range.getRange());
  }

  #sum(range: IRange) {
    let [count, sum, numbers] = [0, 0, 0];
    const sheet = this.#book!.getActiveSheet().getSheet();
    sheet.getCellMatrix().forValue((row, column, cell: Nullable<ICellData>) => {
      const isInside =
        row >= range.startRow &&
        row <= range.endRow &&
        column >= range.startColumn &&
        column <= range.endColumn;
      const value = isInside ? valueOf(cell ?? undefined) : '';
      if (value === '' || !sheet.getRowVisible(row)) return;
      count += 1;
      if (typeof value !== 'number' || cell?.t === CellValueType.BOOLEAN) return;
      numbers += 1;
      sum += value;
    });
    return { count, sum, numbers };
  }

  /** What is half typed into a cell belongs to the workbook, too. */
  async commitCell() {
    if (!this.#book?.isCellEditing()) return;
    if (!(await this.#book.endEditingAsync(true)))
      throw Object.assign(new Error('The cell could not be finished'), { code: 'OFFICE_EDIT_NOT_COMMITTED' });
  }

  /** Into a cell that is half typed would go the words that are sought, too. */
  startSearch = async () => {
    try {
      await this.commitCell();
      this.isFinding = true;
    } catch (error) {
      reportFailure(error, { OFFICE_EDIT_NOT_COMMITTED: 'officeEditor.finishCell' });
    }
  };

  /** The file with all edits so far; it is always written from the one that was opened. */
  write = async () => {
    // What was typed last isn't in the sums yet.
    await this.#univer!.getFormula().onCalculationResultApplied(longestCalculation);
    return runEngine('writeWorkbook', this.#original, this.#describe(), [...this.#shifts], numberSigns());
  };

  /** Of a formula that was filled into many cells, the library notes only where the others have it from. */
  #describe(): IWorkbookData {
    const data = structuredClone(this.#book!.save());
    data.styles = stylesInFile(data.styles, this.#formats);
    for (const sheet of this.#book!.getSheets()) {
      for (const [row, cells] of Object.entries(data.sheets[sheet.getSheetId()]?.cellData ?? {})) {
        for (const [column, cell] of Object.entries(cells as Record<number, Nullable<ICellData>>))
          if (cell?.si && !cell.f) cell.f = sheet.getRange(Number(row), Number(column)).getFormula();
      }
    }
    return data;
  }

  // ---- What the tools do

  /** What was chosen may reach behind the end once an insertion is undone, and the library answers nothing then. */
  get range() {
    const chosen = this.#selections?.getCurrentSelections().find(({ primary }) => primary)?.range;
    if (!chosen) return;
    const [lastRow, lastColumn] = [this.sheet.getMaxRows() - 1, this.sheet.getMaxColumns() - 1];
    return this.sheet.getRange({
      ...chosen,
      startRow: Math.min(chosen.startRow, lastRow),
      startColumn: Math.min(chosen.startColumn, lastColumn),
      endRow: Math.min(chosen.endRow, lastRow),
      endColumn: Math.min(chosen.endColumn, lastColumn)
    });
  }
  get sheet() {
    return this.#book!.getActiveSheet();
  }
  get enums() {
    return this.#univer!.Enum;
  }

  undo = () => void this.#univer?.undo();
  redo = () => void this.#univer?.redo();

  zoomTo = (zoom: number) => {
    this.zoom = Math.min(3, Math.max(0.25, Math.round(zoom * 100) / 100));
    this.sheet.zoom(this.zoom);
    void this.focus();
  };

  copyBy = (command: 'copy' | 'cut' | 'paste') =>
    void this.#univer?.executeCommand(`univer.command.${command}`);

  /** Below the selected numbers or right of them; for a single cell what stands above it. */
  calculate(name: string) {
    const range = this.range;
    if (!range) return;
    const { startRow, startColumn, ...end } = range.getRange();
    const address = (row: number, column: number) => this.sheet.getRange(row, column).getA1Notation();
    if (startRow === end.endRow && startColumn === end.endColumn) {
      let top = startRow;
      while (top > 0 && typeof this.sheet.getRange(top - 1, startColumn).getRawValue() === 'number') top--;
      if (top === startRow) return;
      return range.setFormula(`=${name}(${address(top, startColumn)}:${address(startRow - 1, startColumn)})`);
    }
    // Behind a whole row or column there is no cell for the result: it stands behind the last one with content.
    const endRow = end.endRow < this.sheet.getMaxRows() - 1 ? end.endRow : this.sheet.getLastRow();
    const endColumn =
      end.endColumn < this.sheet.getMaxColumns() - 1 ? end.endColumn : this.sheet.getLastColumn();
    if (endRow < startRow || endColumn < startColumn) return;
    if (startRow === end.endRow) {
      const target = this.sheet.getRange(startRow, endColumn + 1);
      target.setFormula(`=${name}(${address(startRow, startColumn)}:${address(startRow, endColumn)})`);
    } else {
      for (let column = startColumn; column <= endColumn; column++) {
        const target = this.sheet.getRange(endRow + 1, column);
        target.setFormula(`=${name}(${address(startRow, column)}:${address(endRow, column)})`);
      }
    }
  }

  // ---- Sheets

  activate(id: string) {
    this.#book?.setActiveSheet(id);
    void this.focus();
  }

  addSheet(name: string) {
    let number = this.#book!.getSheets().length + 1;
    while (this.#isTaken(`${name} ${number}`)) number++;
    this.#book!.insertSheet(`${name} ${number}`, { sheet: plainSheet }).activate();
  }

  removeSheet = (id: string) => void this.#book?.deleteSheet(id);

  moveSheet(id: string, by: 1 | -1) {
    const sheet = this.#book!.getSheetBySheetId(id)!;
    this.#book!.moveSheet(sheet, sheet.getIndex() + by);
  }

  /** Answers why the name can't be taken. */
  renameSheet(id: string, typed: string): 'duplicate' | 'invalid' | undefined {
    const name = typed.trim();
    const sheet = this.#book!.getSheetBySheetId(id)!;
    if (name === sheet.getSheetName()) return;
    // Formulas name sheets, so the names follow the rules of all sheet programs.
    if (!name || name.length > 31 || /[[\]:*?/\\]|^'|'$/.test(name)) return 'invalid';
    if (this.#isTaken(name, id)) return 'duplicate';
    sheet.setName(name);
  }

  #isTaken = (name: string, id?: string) =>
    this.#book!.getSheets().some(
      (sheet) => sheet.getSheetId() !== id && sheet.getSheetName().toLowerCase() === name.toLowerCase()
    );

  // ---- Finding

  find = (text: string) => {
    this.searched = text;
    const sought = foldLetters(text);
    const found: Found[] = [];
    for (const { id } of sought ? this.tabs : []) {
      const cells = this.#book!.getSheetBySheetId(id)!.getSheet().getCellMatrix();
      cells.forValue((row, column, cell: Nullable<ICellData>) => {
        if (foldLetters(String(valueOf(cell ?? undefined))).includes(sought))
          found.push({ sheetId: id, row, column });
      });
    }
    this.matches = found;
    this.showMatch(0);
  };

  showMatch = (index: number) => {
    const count = this.matches.length;
    if (!count) return;
    this.currentMatch = (index + count) % count;
    const { sheetId, row, column } = this.matches[this.currentMatch]!;
    const sheet = this.#book!.getSheetBySheetId(sheetId)!;
    if (sheetId !== this.activeId) sheet.activate();
    sheet.getRange(row, column).activate();
    sheet.scrollToCell(Math.max(0, row - 3), Math.max(0, column - 2));
  };

  endSearch = () => {
    this.matches = [];
    this.searched = '';
  };
}
