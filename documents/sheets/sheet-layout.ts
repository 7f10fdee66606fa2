import type { IColumnData, IRange, IRowData, IWorksheetData } from '@univerjs/presets';
import { cellAddress } from './references.ts';
import { attributeOf, editRows, placeElement, withAttribute } from './sheet-xml.ts';

type Sheet = Partial<IWorksheetData>;

/** Brings changed widths, heights, joined cells and frozen panes into a sheet. */
export function changeLayout(xml: string, was: Sheet, now: Sheet): string {
  return changeFreeze(changeMerges(changeColumns(changeRows(xml, was, now), was, now), was, now), was, now);
}

/** Cells that were joined only in part where somebody cut them may begin before the first column. */
const rangeOf = ({ startRow, startColumn, endRow, endColumn }: IRange) =>
  `${cellAddress(Math.max(0, startRow), Math.max(0, startColumn))}:${cellAddress(endRow, endColumn)}`;

function changeMerges(xml: string, was: Sheet, now: Sheet) {
  const mergesOf = ({ mergeData = [] }: Sheet) =>
    mergeData
      .map(rangeOf)
      // Other programs call a file with a single joined cell damaged.
      .filter((range) => !/^(\w+):\1$/.test(range))
      .sort();
  const [before, after] = [mergesOf(was), mergesOf(now)];
  if (before.join() === after.join()) return xml;
  const merges = after.map((range) => `<mergeCell ref="${range}"/>`).join('');
  return placeElement(
    xml,
    'mergeCells',
    merges && `<mergeCells count="${after.length}">${merges}</mergeCells>`
  );
}

type Column = Partial<IColumnData> | undefined;

/** Columns are written as ranges of equal ones; a changed one parts its range. */
function changeColumns(xml: string, was: Sheet, now: Sheet) {
  const [before, after] = [was.columnData ?? {}, now.columnData ?? {}] as Record<number, Column>[];
  const usual = was.defaultColumnWidth;
  const isSame = (one: Column, other: Column) =>
    (one?.w ?? usual) === (other?.w ?? usual) && Boolean(one?.hd) === Boolean(other?.hd);
  const changed = [...new Set([...Object.keys(before!), ...Object.keys(after!)])]
    .map(Number)
    .filter((index) => !isSame(before![index], after![index]));
  if (!changed.length) return xml;

  const list = /<cols>([\s\S]*?)<\/cols>/.exec(xml)?.[1] ?? '';
  let ranges = Array.from(list.matchAll(/<col\b([^>]*?)\/?>/g), ([, attributes = '']) => ({
    first: Number(attributeOf(attributes, 'min')),
    last: Number(attributeOf(attributes, 'max')),
    attributes
  }));
  for (const index of changed) {
    const number = index + 1;
    const around = ranges.find(({ first, last }) => first <= number && number <= last);
    const column = after![index];
    const width = column?.w === undefined ? undefined : ((column.w - 5) / 7).toFixed(2);
    const sized = withAttribute(
      withAttribute(around?.attributes ?? '', 'width', width ?? '9.14'),
      'customWidth',
      '1'
    );
    ranges = [
      ...ranges.filter((range) => range !== around),
      ...(around
        ? [
            { ...around, last: number - 1 },
            { ...around, first: number + 1 }
          ]
        : []),
      {
        first: number,
        last: number,
        attributes: withAttribute(sized, 'hidden', column?.hd ? '1' : undefined)
      }
    ].filter(({ first, last }) => first <= last);
  }
  const columns = ranges
    .sort((one, other) => one.first - other.first)
    .map(({ first, last, attributes }) => {
      const placed = withAttribute(withAttribute(attributes, 'min', String(first)), 'max', String(last));
      return `<col${placed}/>`;
    });
  return placeElement(xml, 'cols', `<cols>${columns.join('')}</cols>`);
}

function changeRows(xml: string, was: Sheet, now: Sheet) {
  const usual = was.defaultRowHeight!;
  /** A row that nobody has drawn to a height is as high as its text needs. */
  const fittedHeight = (row?: Partial<IRowData>) => (row?.ia === 0 ? undefined : row?.ah);
  const heightOf = (row?: Partial<IRowData>) => fittedHeight(row) ?? row?.h ?? usual;
  const hasNewHeight = (before?: Partial<IRowData>, after?: Partial<IRowData>) =>
    Math.abs(heightOf(before) - heightOf(after)) > (fittedHeight(after) === undefined ? 0 : 1);
  const changed = new Set<number>();
  for (const index of new Set(
    [...Object.keys(was.rowData ?? {}), ...Object.keys(now.rowData ?? {})].map(Number)
  )) {
    const [before, after] = [was.rowData?.[index], now.rowData?.[index]];
    if (hasNewHeight(before, after) || Boolean(before?.hd) !== Boolean(after?.hd)) changed.add(index);
  }
  if (!changed.size) return xml;
  return editRows(xml, changed, (index, attributes, cells) => {
    const after = now.rowData?.[index];
    const hidden = withAttribute(attributes, 'hidden', after?.hd ? '1' : undefined);
    if (!hasNewHeight(was.rowData?.[index], after)) return [hidden, cells];
    const isFitted = fittedHeight(after) !== undefined;
    const height = isFitted || after?.h !== undefined ? String(heightOf(after) * 0.75) : undefined;
    const isChosen = height && !isFitted ? '1' : undefined;
    return [withAttribute(withAttribute(hidden, 'ht', height), 'customHeight', isChosen), cells];
  });
}

function changeFreeze(xml: string, was: Sheet, now: Sheet) {
  const splits = ({ freeze }: Sheet) => [freeze?.xSplit ?? 0, freeze?.ySplit ?? 0] as const;
  const [xSplit, ySplit] = splits(now);
  if (splits(was).join() === splits(now).join()) return xml;
  const side = xSplit && ySplit ? 'bottomRight' : xSplit ? 'topRight' : 'bottomLeft';
  const parts = `${xSplit ? ` xSplit="${xSplit}"` : ''}${ySplit ? ` ySplit="${ySplit}"` : ''}`;
  const pane =
    xSplit || ySplit
      ? `<pane${parts} topLeftCell="${cellAddress(ySplit, xSplit)}" activePane="${side}" state="frozen"/>`
      : '';
  const view = /<sheetView\b([^>]*?)(?:\/>|>[\s\S]*?<\/sheetView>)/;
  const attributes = view.exec(xml)?.[1] ?? ' workbookViewId="0"';
  const written = `<sheetView${attributes}>${pane}</sheetView>`;
  if (view.test(xml)) return xml.replace(view, () => written);
  return placeElement(xml, 'sheetViews', `<sheetViews>${written}</sheetViews>`);
}
