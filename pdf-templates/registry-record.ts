import { factsOf, placeOf, type Fact } from './content.ts';
import { documentFormats } from './formats.ts';

type Company = { name: string; pib: string; mb: string; address: string; city: string; zip: string };

export type DisposalRecord = {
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

export type RegistryBook = {
  company: Company;
  year: number | string;
  place: string;
  /** The day on which it is printed. */
  day: string;
  /** Rows of ten texts. */
  items: string[][];
};

export type RegistryColumn = { title: string; width: number | 'rest' };

/** What a paper of the archive says. */
export type RegistryContent = {
  company: { name: string; lines: string[] };
  title: string;
  /** Below the title. */
  subtitle: string;
  opening: Fact[];
  columns: RegistryColumn[];
  rows: string[][];
  closing: Fact[];
  placeAndDay: string;
  signer: string;
};

// Both papers are for the Serbian archive, so they are in Serbian whatever language the page speaks.

const disposalColumns: RegistryColumn[] = [
  { title: 'Redni broj', width: 62 },
  { title: 'Godina', width: 40 },
  { title: 'Sadržaj', width: 'rest' },
  { title: 'Klas. oznaka', width: 62 },
  { title: 'Rok čuvanja', width: 92 },
  { title: 'Količina', width: 70 },
  { title: 'Mesto čuvanja', width: 130 }
];

const registryColumns: RegistryColumn[] = [
  { title: 'Broj', width: 50 },
  { title: 'Primljeno', width: 46 },
  { title: 'Klas. oznaka', width: 54 },
  { title: 'Sadržaj', width: 'rest' },
  { title: 'Pošiljalac', width: 104 },
  { title: 'Primalac', width: 104 },
  { title: 'Rok', width: 46 },
  { title: 'Izvršilac', width: 60 },
  { title: 'Razrešeno', width: 46 },
  { title: 'Napomena', width: 80 }
];

const { day: serbianDay } = documentFormats('sr');

/** The record of archive material that was taken out because its time is over. */
export function readDisposal({ company, place, zapisnik, items }: DisposalRecord): RegistryContent {
  const { broj, datum, osnov, potpisnik, napomena } = zapisnik;
  return {
    company: letterhead(company),
    title: 'Zapisnik o izlučivanju dokumentarnog materijala',
    subtitle: `Broj ${broj} od ${serbianDay(datum)}`,
    opening: factsOf([['Osnov', osnov ?? '']]),
    columns: disposalColumns,
    rows: items,
    closing: factsOf([['Napomena', napomena ?? '']]),
    placeAndDay: placeAndDay(place, datum),
    signer: potpisnik || 'Odgovorno lice'
  };
}

/** The book of what a company received and sent in a year. */
export const readRegistryBook = ({ company, year, place, day, items }: RegistryBook): RegistryContent => ({
  company: letterhead(company),
  title: `Delovodnik za ${year}. godinu`,
  subtitle: '',
  opening: [],
  columns: registryColumns,
  rows: items,
  closing: [],
  placeAndDay: placeAndDay(place, day),
  signer: 'Odgovorno lice'
});

const letterhead = ({ name, pib, mb, address, city, zip }: Company) => ({
  name,
  lines: [[address, placeOf(zip, city)].filter(Boolean).join(', '), `PIB ${pib}   MB ${mb}`]
});

const placeAndDay = (place: string, day: string) => [place, serbianDay(day)].filter(Boolean).join(', ');
