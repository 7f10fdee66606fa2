import { readFile, rm, writeFile } from 'node:fs/promises';
import { officeOperations, type OfficeOperation } from '#contract/office.ts';
import type { Language } from '#contract/shapes.ts';
import { fromSheetText, InvalidSheetText, toSheetText } from '../sheets/sheet-text.ts';
import { fromWordText, InvalidWordText, toWordText } from '../word/word-text.ts';
import { ConversionFailure } from './conversion-failure.ts';
import { describeOffice, type OfficeDescription } from './describe-office.ts';
import { convertWithOffice, drawSlides } from './libre-office.ts';
import { requireKind, type OfficeFamily } from './office-kind.ts';

const newest = { word: 'docx', sheet: 'xlsx', slides: 'pptx' };
const families: Record<string, OfficeFamily> = { docx: 'word', xlsx: 'sheet', pptx: 'slides' };

export const isOfficeOperation = (name: string): name is OfficeOperation =>
  (officeOperations as readonly string[]).includes(name);

/** Whether the operation draws pages, for which the machine needs LibreOffice. */
export const needsOffice = (operation: OfficeOperation) => /-to-(pdf|images)$/.test(operation);

/**
 * Converts the file `input` into the file `output`, for slides into a folder. Operations that only describe a file
 * answer what it says about itself.
 */
export async function convertOffice(
  operation: OfficeOperation,
  input: string,
  output: string,
  language?: Language
): Promise<OfficeDescription | void> {
  const content = await readFile(input);
  if (operation === 'sfdt-to-docx') return writeFile(output, writtenWord(content.toString()));
  if (operation === 'sfjson-to-xlsx') return writeFile(output, writtenSheet(content.toString()));
  if (operation === 'sfdt-to-pdf') {
    await writeFile(`${output}.docx`, writtenWord(content.toString()));
    return convertWithOffice(`${output}.docx`, output, { language }).finally(() => rm(`${output}.docx`));
  }

  const [source = '', target = ''] = operation.split(/-to-|-(?=info$)/);
  const family = families[source]!;
  const { extension } = requireKind(content, family);
  const wish = { language, from: extension };
  if (target === 'pdf') return convertWithOffice(input, output, wish);
  if (target === 'images') return drawSlides(input, output, wish);
  // In another language LibreOffice would write the days in a sheet's cells otherwise than their formats say.
  const own = family === 'sheet' ? { from: extension } : wish;
  const file = extension === newest[family] ? content : await modernised(input, newest[family], own);
  if (target === 'info') return describeOffice(file, family);
  await writeFile(output, target === 'sfdt' ? openedWord(file) : openedSheet(file));
}

/** The editors open the formats of today only. */
async function modernised(input: string, to: string, wish: Parameters<typeof convertWithOffice>[2]) {
  const converted = `${input}-new.${to}`;
  try {
    await convertWithOffice(input, converted, wish);
    return await readFile(converted);
  } finally {
    await rm(converted, { force: true });
  }
}

function writtenWord(text: string) {
  try {
    return fromWordText(text);
  } catch (error) {
    if (!(error instanceof InvalidWordText)) throw error;
    throw new ConversionFailure('SFDT_INVALID', error.message);
  }
}

function writtenSheet(text: string) {
  try {
    return fromSheetText(text);
  } catch (error) {
    if (!(error instanceof InvalidSheetText)) throw error;
    throw new ConversionFailure('XLSX_INVALID_SFJSON', error.message);
  }
}

function openedWord(file: Uint8Array) {
  try {
    return toWordText(file);
  } catch (error) {
    throw new ConversionFailure(
      'OFFICE_UNSUPPORTED_FILE',
      `The document is damaged: ${(error as Error).message}`
    );
  }
}

function openedSheet(file: Uint8Array) {
  try {
    return toSheetText(file);
  } catch (error) {
    throw new ConversionFailure(
      'XLSX_UNSUPPORTED_FILE',
      `The workbook is damaged: ${(error as Error).message}`
    );
  }
}
