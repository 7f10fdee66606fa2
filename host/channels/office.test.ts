import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { VelmoraBridge } from '#contract/bridge.ts';
import { emptyTemporaryFolder, temporaryFolder } from '../folders.ts';
import { showMainWindow } from '../main-window.ts';
import { ConversionError, runOfficeConverter } from '../programs/office-converter.ts';
import { openChannels } from './index.ts';

vi.mock('electron', () => import('../electron.double.ts'));
vi.mock('../programs/office-converter.ts', async (original) => ({
  ...(await original<typeof import('../programs/office-converter.ts')>()),
  runOfficeConverter: vi.fn()
}));

const convert = vi.mocked(runOfficeConverter);
let office: VelmoraBridge['office'];

beforeAll(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  showMainWindow();
  openChannels();
  await import('../../bridge/velmora.ts');
  office = globalThis.velmora!.office;
});
beforeEach(() => {
  emptyTemporaryFolder();
  convert.mockReset();
  convert.mockImplementation(async ([switchName, _input, output]) => {
    if (output) writeFileSync(output, `made by ${switchName}`);
    return { pages: 3 };
  });
});

const buffer = Buffer.from('document');

test('a document opened again unchanged costs no second conversion', async () => {
  expect(await office.docxToSfdt({ buffer })).toEqual({ Success: true, Sfdt: 'made by --docx-to-sfdt' });
  const again = { Success: true, Sfdt: 'made by --docx-to-sfdt', Cached: true };
  expect(await office.docxToSfdt({ buffer })).toEqual(again);
  expect(convert).toHaveBeenCalledOnce();
  expect(await office.xlsxToSfjson({ buffer })).not.toHaveProperty('Cached');
});

test('a text of the editor becomes a PDF by way of a document', async () => {
  const { Buffer: pdf } = await office.sfdtToPdf({ sfdt: '{}' });
  expect(Buffer.from(pdf!).toString()).toBe('made by --docx-to-pdf');
  const [first, second] = convert.mock.calls.map(([order]) => order);
  expect(second![1]).toBe(first![2]);
});

test('slides come in the order of their names', async () => {
  convert.mockImplementation(async ([_switch, _input, folder]) => {
    for (const name of ['2.PNG', '10.png', '1.png', 'notes.txt']) writeFileSync(join(folder!, name), name);
    return {};
  });
  const { Slides = [], SlideCount } = await office.pptxToImages({ buffer });
  expect(Slides.map((slide) => Buffer.from(slide).toString())).toEqual(['1.png', '10.png', '2.PNG']);
  expect(SlideCount).toBe(3);
});

test('a description is what the converter answers', async () => {
  expect(await office.docxInfo({ buffer })).toEqual({ Success: true, Metadata: { pages: 3 } });
});

test('a failure tells its code, is not kept and leaves no files behind', async () => {
  convert.mockImplementationOnce(async ([_switch, _input, output]) => {
    writeFileSync(`${output}-half-done`, '');
    throw new ConversionError('The document could not be read', 'UNREADABLE');
  });
  const changed = Buffer.from('changed document');
  expect(await office.docxToSfdt({ buffer: changed })).toEqual({
    Success: false,
    Message: 'The document could not be read',
    ErrorCode: 'UNREADABLE'
  });
  expect(readdirSync(temporaryFolder)).toEqual([]);
  expect(await office.docxToSfdt({ buffer: changed })).toMatchObject({ Success: true });
});

test('empty input rejects the call', async () => {
  await expect(office.docxToPdf({ buffer: Buffer.alloc(0) })).rejects.toThrow(/^buffer: empty buffer$/);
});
