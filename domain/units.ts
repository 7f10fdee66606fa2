/** Units of measure that every company may use, by their codes on the e-invoice exchange. */
export const commonUnits = [
  'KWH',
  'H87',
  'KGM',
  'KMT',
  'KMK',
  'GRM',
  'MTR',
  'LTR',
  'TNE',
  'MTK',
  'MTQ',
  'MIN',
  'HUR',
  'DAY',
  'MON',
  'ANN'
] as const;

/** Pieces. */
export const defaultUnit = 'H87';

/** What people write instead of the code, in catalogues and on invoices from elsewhere. */
const everydayNames: Record<string, string> = {
  KOM: 'H87',
  JED: 'C62',
  KG: 'KGM',
  G: 'GRM',
  T: 'TNE',
  M: 'MTR',
  KM: 'KMT',
  M2: 'MTK',
  'M²': 'MTK',
  M3: 'MTQ',
  'M³': 'MTQ',
  L: 'LTR',
  ...named('HUR', 'h hr hrs hour hours sat sata sati čas ur ura ure std stunde stunden'),
  ...named('DAY', 'days dan dana dani dni tag tage'),
  ...named('WEE', 'week weeks ned nedelja woche wochen'),
  ...named('MON', 'month months mes mj mesec meseci monat monate'),
  ...named('ANN', 'year years god godina leto let jahr jahre'),
  ...named('E48', 'usl usluga service paušal pausch pauschale')
};

function named(code: string, names: string) {
  return Object.fromEntries(names.split(' ').map((name) => [name.toUpperCase(), code]));
}

/** What is charged by time, by trip or as a whole: no goods. */
const unitsOfServices = ['MIN', 'HUR', 'DAY', 'E49', 'WEE', 'MON', 'ANN', 'E48', 'E54', 'ACT'];
export const isUnitOfServices = (unit: string) => unitsOfServices.includes(normalizeUnitCode(unit));

/** The code of a unit as written anywhere: " h87" and "kom" are both "H87". What is no unit stays as it is. */
export function normalizeUnitCode(unit: string | null | undefined) {
  const written = (unit ?? '').trim().toUpperCase().replace(/\.$/, '');
  return everydayNames[written] ?? written;
}

export const isUnitCode = (code: string) => /^[A-Z0-9]{1,3}$/.test(code);
