import { execFileSync } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { createPdfBuilder } from '#pdf-templates/builder.ts';
import { platformProvider } from '#platform/provider.ts';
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

// There are no workers outside a browser.
vi.mock('./pdf-builder.ts', () => ({ pdfBuilder: createPdfBuilder((file) => readFile(file)) }));

/** The saved PDF as poppler reads it. */
async function readSaved() {
  const { blob, fileName } = saveFile.mock.lastCall?.[0] as { blob: Blob; fileName: string };
  const input = new Uint8Array(await blob.arrayBuffer());
  const text = execFileSync('pdftotext', ['-layout', '-', '-'], { input, encoding: 'utf8' });
  return { fileName, text, pages: text.split('\f').length - 1 };
}

test('prints a record of disposal with all its letters', async () => {
  await exportZapisnikPdf({
    company,
    place: 'Zaječar',
    zapisnik: { broj: '3/2025', datum: '2025-05-28', osnov: 'Lista kategorija', potpisnik: 'Đorđe Žikić' },
    items: [['12/2014\nOpšta knjiga', '2014', 'Čćšđž ČĆŠĐŽ Ђурђевак', '01-02', 'Trajno', '3 kom', 'Polica 4']]
  });
  const { fileName, text } = await readSaved();
  expect(fileName).toBe('Zapisnik o izlučivanju 3/2025.pdf');
  for (const part of ['Građa Timok', '28.05.2025.', 'Čćšđž ČĆŠĐŽ Ђурђевак', 'Opšta knjiga', 'Đorđe Žikić'])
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
    items: [
      ...Array.from({ length: 60 }, (_, index) => entry(index + 1)),
      // Longer than a page.
      ['61/2025', '', '', `${'Veoma dug sadržaj. '.repeat(400)}Kraj.`, ...Array<string>(6).fill('')]
    ]
  });
  const { text, pages } = await readSaved();
  expect(text).toContain('60/2025');
  expect(text).toContain('Kraj.');
  expect(pages).toBeGreaterThan(1);
  expect(text.match(/Pošiljalac/g)).toHaveLength(pages);
});
