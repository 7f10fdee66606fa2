import { unzipSync, strFromU8 } from 'fflate';
import { expect, test, vi } from 'vitest';
import { platformProvider } from '#platform/provider.ts';
import { exportExcel } from './spreadsheet.ts';

test('writes texts as texts, numbers as numbers and days as days', async () => {
  const saveFile = vi.spyOn(platformProvider.files, 'saveFile').mockResolvedValueOnce('success');
  await exportExcel(
    ['Broj', 'Iznos', 'Datum'],
    [
      ['=1+1', 12.5, new Date('2026-12-31')],
      ['Đorđe & Žika', null, null]
    ]
  );

  const { blob, fileName } = saveFile.mock.lastCall?.[0] as { blob: Blob; fileName: string };
  expect(fileName).toMatch(/^Velmora \d{4}-\d\d-\d\d\.xlsx$/);
  const files = unzipSync(new Uint8Array(await blob.arrayBuffer()));
  const [sheet, texts] = ['xl/worksheets/sheet1.xml', 'xl/sharedStrings.xml'].map((name) =>
    strFromU8(files[name] ?? new Uint8Array())
  );
  expect(texts).toContain('=1+1');
  expect(texts).toContain('Đorđe &amp; Žika');
  expect(sheet).toContain('<v>12.5</v>');
  expect(sheet).toContain('<v>46387</v>');
  expect(sheet).not.toContain('<f>');

  saveFile.mockResolvedValueOnce('failed');
  await expect(exportExcel(['Broj'], [])).rejects.toThrow('errors.savingToComputer');
});
