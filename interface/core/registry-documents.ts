import type { Content } from 'pdfmake/interfaces';
import { platformProvider } from '#platform/provider.ts';
import { localDay } from './format.ts';
import { buildPdf } from './pdf-document.ts';

type Company = { name: string; pib: string; mb: string; address: string; city: string; zip: string };

type DisposalRecord = {
  company: Company;
  place: string;
  zapisnik: {
    broj: string;
    datum: string;
    osnov?: string | null;
    potpisnik?: string | null;
    napomena?: string | null;
  };
  /** Rows of seven texts. */
  items: string[][];
};

type RegistryBook = {
  company: Company;
  year: number | string;
  place: string;
  /** Rows of ten texts. */
  items: string[][];
};

type Columns = Record<string, number | '*'>;

// Both papers are for the Serbian archive, so they are in Serbian whatever language the page speaks.

const disposalColumns: Columns = {
  'Redni broj': 62,
  Godina: 40,
  Sadržaj: '*',
  'Klas. oznaka': 62,
  'Rok čuvanja': 92,
  Količina: 70,
  'Mesto čuvanja': 130
};

const registryColumns: Columns = {
  Broj: 44,
  Primljeno: 46,
  'Klas. oznaka': 54,
  Sadržaj: '*',
  Pošiljalac: 104,
  Primalac: 104,
  Rok: 46,
  Izvršilac: 60,
  Razrešeno: 46,
  Napomena: 80
};

/** The record of archive material that was taken out because its time is over. */
export async function exportZapisnikPdf({ company, place, zapisnik, items }: DisposalRecord) {
  const { broj, datum, osnov, potpisnik, napomena } = zapisnik;
  await save(`Zapisnik o izlučivanju ${broj}.pdf`, [
    ...letterhead(company),
    { text: 'Zapisnik o izlučivanju dokumentarnog materijala', style: 'title' },
    { text: `Broj ${broj} od ${serbianDay(datum)}`, style: 'note' },
    ...labelled('Osnov', osnov),
    table(disposalColumns, items),
    ...labelled('Napomena', napomena),
    closing(place, datum, potpisnik)
  ]);
}

/** The book of what a company received and sent in a year. */
export async function exportDelovodnikPdf({ company, year, place, items }: RegistryBook) {
  await save(`Delovodnik ${year}.pdf`, [
    ...letterhead(company),
    { text: `Delovodnik za ${year}. godinu`, style: 'title' },
    table(registryColumns, items),
    closing(place, localDay())
  ]);
}

async function save(fileName: string, content: Content[]) {
  const buffer = await buildPdf({ content });
  const result = await platformProvider.files.saveFile({ buffer, fileName, mimeType: 'application/pdf' });
  if (result === 'failed') throw new Error('The PDF could not be saved.');
}

function letterhead({ name, pib, mb, address, city, zip }: Company): Content[] {
  const town = [zip, city].filter(Boolean).join(' ');
  return [
    { text: name, style: 'company' },
    { text: [address, town].filter(Boolean).join(', ') },
    { text: `PIB ${pib}   MB ${mb}` }
  ];
}

function table(columns: Columns, rows: string[][]): Content {
  return {
    margin: [0, 12, 0, 12],
    layout: 'lines',
    table: {
      headerRows: 1,
      dontBreakRows: true,
      widths: Object.values(columns),
      body: [Object.keys(columns).map((text) => ({ text, bold: true })), ...rows.map((row) => row.map(cell))]
    }
  };
}

/** File names have no place to break, and would run over into the next column. */
function cell(text: string) {
  const parts = text.split(/(\S{13,})/);
  return {
    text: parts.map((part, index) =>
      index % 2 === 1 ? { text: part, wordBreak: 'break-all' as const } : part
    )
  };
}

const labelled = (label: string, text: string | null | undefined): Content[] =>
  text ? [{ text: [{ text: `${label}: `, bold: true }, text], style: 'note' }] : [];

const closing = (place: string, day: string, signer?: string | null): Content => ({
  unbreakable: true,
  style: 'note',
  columns: [
    { text: [place, serbianDay(day)].filter(Boolean).join(', ') },
    {
      width: 200,
      alignment: 'center',
      stack: [
        { canvas: [{ type: 'line', x1: 0, y1: 36, x2: 200, y2: 36, lineWidth: 0.5 }] },
        { text: signer || 'Odgovorno lice', margin: [0, 4, 0, 0] }
      ]
    }
  ]
});

function serbianDay(day: string) {
  const [year, month, date] = day.slice(0, 10).split('-');
  return date ? `${date}.${month}.${year}.` : day;
}
