/*
 * Exports a transcript with the company, the entries and the saving of files replaced, then opens
 * the resulting workbook to read its words. It covers the path from the entry's fields to the
 * printed text, including the names of the file and the sheet.
 */
import { strFromU8, unzipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import type { ArchiveBook, ArchiveBookEntry } from '#contract/archive-books.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { language } from '#core/language.svelte.ts';
import { platformProvider } from '#platform/provider.ts';
import { exportTranscript } from './transcript.ts';

/**
 * 24 months are printed as '2 godina'. The 1,500,000 bytes are about 1.43 times 1024 × 1024, hence
 * '1,4 MB' with a decimal comma.
 */
const entry = {
  redni_broj: 3,
  datum_upisa: '2027-01-15',
  godina_nastanka: 2026,
  sadrzaj: 'Putni nalozi',
  klasifikaciona_oznaka: 'VII-1',
  rok_cuvanja_tip: 'YEARS',
  rok_cuvanja: 24,
  rok_cuvanja_uslov: '',
  broj_saglasnosti: '86/2024',
  kolicina: 2,
  kolicina_jedinica: 'dokument',
  elektronski: 1,
  extension: 'pdf',
  velicina: 1_500_000,
  izvor: '',
  zapisnik_broj: '',
  zapisnik_datum: '',
  napomena: ''
} as ArchiveBookEntry;

test('the transcript says whose book of which year it is, in Serbian whatever the page speaks', async () => {
  // Set to English so that Serbian words in the result can't come from the page's language.
  language.code = 'en';
  const company = {
    name: 'Sava Oprema d.o.o.',
    pib: '108734526',
    mb: '20784539',
    address: '',
    city: 'Beograd'
  };
  vi.spyOn(coreApi, 'getCompanyData').mockResolvedValue(company as never);
  // The total equals the number of items, so this one page is the whole book.
  vi.spyOn(apiClient, 'call').mockResolvedValue({ items: [entry], total: 1 } as never);
  const saveFile = vi.spyOn(platformProvider.files, 'saveFile').mockResolvedValueOnce('success');
  await exportTranscript({ id: 'b', year: 2026 } as ArchiveBook);

  const { blob, fileName } = saveFile.mock.lastCall?.[0] as { blob: Blob; fileName: string };
  // The company's final dot is dropped before the extension is added, or the name would end in
  // '..xlsx'.
  expect(fileName).toBe('Prepis arhivske knjige 2026, Sava Oprema d.o.o.xlsx');
  // An xlsx file is a ZIP of XML parts; the texts of its cells are looked for in
  // sharedStrings.xml.
  const files = unzipSync(new Uint8Array(await blob.arrayBuffer()));
  const textOf = (name: string) => strFromU8(files[name]!);
  expect(textOf('xl/workbook.xml')).toContain('name="2026 Sava Oprema d.o.o."');
  const texts = [...textOf('xl/sharedStrings.xml').matchAll(/<t[^>]*>([^<]*)</g)].map(([, text]) => text);
  // Neither the order nor further texts matter here, just that these are present.
  expect(texts).toEqual(
    expect.arrayContaining([
      'Prepis arhivske knjige za 2026. godinu',
      'Sava Oprema d.o.o., PIB 108734526, matični broj 20784539, Beograd',
      'Rok čuvanja iz liste kategorija',
      '15.01.2027.',
      '2 godina',
      '2 dokumenta (pdf, 1,4\u00a0MB)'
    ])
  );
});
