import { ScrollToCellCommand } from '@univerjs/preset-sheets-core';
import type { FUniver } from '@univerjs/presets';
import { columnIndex, mostColumns, mostRows } from '#documents/sheets/references.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { makeRoom } from './sheet-size.ts';

type Workbook = NonNullable<ReturnType<FUniver['getActiveWorkbook']>>;

const address =
  /^(?:(?<title>'(?:[^']|'')+'|[^'!]+)!)?(?<cells>[A-Z]{1,3}[1-9]\d*(?::[A-Z]{1,3}[1-9]\d*)?|[A-Z]{1,3}:[A-Z]{1,3}|[1-9]\d*:[1-9]\d*)$/i;

/**
 * Above the cells somebody writes where he wants to go. The library knows neither other sheets nor cells behind the end
 * of this one, and takes an unknown word for a name to be given, which the file wouldn't get.
 */
export function useAddressBox(host: HTMLElement, univer: FUniver, book: Workbook, focus: () => void) {
  const answer = (event: KeyboardEvent) => {
    const box = event.target as HTMLInputElement;
    if (event.key !== 'Enter' || !box.closest('[data-u-comp=defined-name]')) return;
    event.preventDefault();
    event.stopPropagation();
    if (goTo(univer, book, box.value.trim())) {
      box.blur();
      focus();
    } else {
      reportError('officeEditor.noSuchCell');
      // What is typed next takes the place of the wrong address.
      box.select();
    }
  };
  host.addEventListener('keydown', answer, { capture: true });
}

/** Once the library has drawn it. */
export const nameAddressBox = (host: HTMLElement) =>
  host
    .querySelector('[data-u-comp=defined-name] input')
    ?.setAttribute('aria-label', translate('officeEditor.address'));

/** Answers whether there is such a place. */
function goTo(univer: FUniver, book: Workbook, typed: string): boolean {
  const isAlike = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
  const name = book.getDefinedNames().find((one) => isAlike(one.getName(), typed));
  const text = (name?.getFormulaOrRefString() ?? typed).replace(/^=|\$(?=[^!]*$)/g, '');
  const { title, cells: found = '' } = address.exec(text)?.groups ?? {};
  const cells = found.toUpperCase();
  const sheetName = title?.replace(/^'|'$/g, '').replaceAll("''", "'");
  const sheet = sheetName
    ? book.getSheets().find((one) => !one.isSheetHidden() && isAlike(one.getSheetName(), sheetName))
    : book.getActiveSheet();
  const row = Math.max(1, ...Array.from(cells.matchAll(/\d+/g), Number)) - 1;
  const letters = cells.match(/[A-Z]+/g) ?? [];
  const column = Math.max(0, ...letters.map(columnIndex));
  if (!sheet || !cells || row >= mostRows || column >= mostColumns) return false;
  makeRoom(univer, sheet, row, column);
  if (sheetName) sheet.activate();
  const range = sheet.getRange(cells).activate().getRange();
  univer.syncExecuteCommand(ScrollToCellCommand.id, { range });
  return true;
}
