import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { platformProvider } from '#platform/provider.ts';
import { drawPdf, type PdfDrawing } from './pdf-drawing.ts';
import { exportDelovodnikPdf, exportZapisnikPdf } from './registry-documents.ts';

const company = {
  name: 'Građa Timok d.o.o.',
  pib: '101936422',
  mb: '20344198',
  address: 'Nikole Pašića 77',
  city: 'Zaječar',
  zip: '19000'
};
const saveFile = vi.spyOn(platformProvider.files, 'saveFile').mockResolvedValue('success');

const fontFile = (name: string) =>
  readFileSync(fileURLToPath(import.meta.resolve(`@expo-google-fonts/nunito/${name}`)));
// There are no workers outside a browser.
vi.mock('./pdf-document.ts', () => ({
  buildPdf: (drawing: PdfDrawing) =>
    drawPdf({
      drawing,
      regular: fontFile('500Medium/Nunito_500Medium.ttf'),
      bold: fontFile('700Bold/Nunito_700Bold.ttf')
    })
}));

/** The saved PDF as poppler reads it. */
function readSaved() {
  const { buffer, fileName } = saveFile.mock.lastCall?.[0] as { buffer: Uint8Array; fileName: string };
  const text = execFileSync('pdftotext', ['-layout', '-', '-'], { input: buffer, encoding: 'utf8' });
  return { fileName, text, pages: text.split('\f').length - 1 };
}

test('prints a record of disposal with all its letters', async () => {
  await exportZapisnikPdf({
    company,
    place: 'Zaječar',
    zapisnik: { broj: '3/2025', datum: '2025-05-28', osnov: 'Lista kategorija', potpisnik: 'Đorđe Žikić' },
    items: [['12/2014\nOpšta knjiga', '2014', 'Čćšđž ČĆŠĐŽ', '01-02', 'Trajno', '3 kom', 'Polica 4']]
  });
  const { fileName, text } = readSaved();
  expect(fileName).toBe('Zapisnik o izlučivanju 3/2025.pdf');
  for (const part of ['Građa Timok', '28.05.2025.', 'Čćšđž ČĆŠĐŽ', 'Opšta knjiga', 'Đorđe Žikić'])
    expect(text).toContain(part);
});

test('prints a year of the registry book over several pages, its head on each', async () => {
  const entry = (number: number) => [
    `${number}/2025`,
    '28.05.2025.',
    '',
    'ugovor_o_isporuci_opreme.pdf',
    ...Array<string>(6).fill('')
  ];
  await exportDelovodnikPdf({
    company,
    year: 2025,
    place: 'Zaječar',
    items: Array.from({ length: 60 }, (_, index) => entry(index + 1))
  });
  const { text, pages } = readSaved();
  expect(text).toContain('60/2025');
  expect(pages).toBeGreaterThan(1);
  expect(text.match(/Pošiljalac/g)).toHaveLength(pages);
});
