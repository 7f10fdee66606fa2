import { isValidTaxIdentifier, isRegistrationNumber } from '#domain/company-identifiers.ts';
import { remainderBy97 } from '#domain/check-digits.ts';
import { leadingIban } from '#domain/iban.ts';
import { cyrillicToLatin } from '#domain/transliteration.ts';

/** Something that a text seems to say. How sure that is goes from 0 to 1. */
export type Candidate<Value> = { value: Value; confidence: number; label?: string };
export type FoundDate = { iso: string; raw: string };
export type FoundAmount = { amount: number; currency: string };

const longestText = 200_000;

const normalise = (text: string) =>
  cyrillicToLatin(text.slice(0, longestText).normalize('NFC')).replace(/[\u00a0\u202f\u2009]/g, ' ');

const finders = {
  pib: findPibs,
  mb: findRegistrationNumbers,
  iban: findIbans,
  account: findAccounts,
  date: findDates,
  amount: findAmounts,
  vatRate: findVatRates,
  docNumber: findDocumentNumbers,
  email: findEmails
};
export type FieldKind = keyof typeof finders;
export type Candidates = { [Kind in FieldKind]?: ReturnType<(typeof finders)[Kind]> };

/** The kinds of which the text holds something. */
export function findFields(text: string): Candidates {
  const read = normalise(text);
  const found = Object.entries(finders).map(([kind, find]) => [kind, find(read)] as const);
  return Object.fromEntries(found.filter(([, candidates]) => candidates.length > 0));
}

/** What tells a document from others: equal ones have the same numbers, dates and amounts in them. */
export function fieldSignature(text: string) {
  const read = normalise(text);
  const values = <Value>(candidates: Candidate<Value>[], write: (value: Value) => string = String) =>
    new Set(candidates.map(({ value }) => write(value)));
  return {
    pibs: values(findPibs(read)),
    mbs: values(findRegistrationNumbers(read)),
    ibans: values(findIbans(read)),
    accounts: values(findAccounts(read)),
    dates: values(findDates(read), ({ iso }) => iso),
    amounts: values(findAmounts(read), ({ amount, currency }) => `${amount}:${currency}`),
    vatRates: values(findVatRates(read)),
    docNumbers: values(findDocumentNumbers(read)),
    emails: values(findEmails(read), (address) => address.toLowerCase())
  };
}

/** Check digits alone fit one number in ten by chance, so a label counts too. */
function findLabelled(text: string, form: RegExp, label: RegExp, isValid: (value: string) => boolean) {
  return [...text.matchAll(form)].flatMap((match): Candidate<string>[] => {
    const [value] = match;
    const isNamed = label.test(text.slice(Math.max(0, match.index - 30), match.index));
    if (!isValid(value)) return isNamed ? [{ value, confidence: 0.5 }] : [];
    return [{ value, confidence: isNamed ? 0.98 : 0.6 }];
  });
}

function findPibs(text: string) {
  const label = /\b(pib|poreski (identifikacioni )?broj|tax (id|number))\b[^\d]*$/i;
  return findLabelled(text, /(?<![\d-])\d{9}(?![\d-])/g, label, (value) => isValidTaxIdentifier(value, 'RS'));
}

function findRegistrationNumbers(text: string) {
  const label = /\b(mb|mat(\.|ični)? ?br(\.|oj)?|registration number)[^\d\p{L}]*$/iu;
  return findLabelled(text, /(?<![\d-])\d{8}(?![\d-])/g, label, isRegistrationNumber);
}

function findIbans(text: string): Candidate<string>[] {
  return [...text.matchAll(/\b[A-Z]{2}\d{2}(?: ?[A-Z\d]{4}){2,7}(?: ?[A-Z\d]{1,3})?\b/g)]
    .flatMap(([printed]) => leadingIban(printed) ?? [])
    .map((value) => ({ value, confidence: 0.98 }));
}

/** Bank, account and check digits: 265-1000000123456-78, where zeros may be left out. */
function findAccounts(text: string): Candidate<string>[] {
  return [...text.matchAll(/(?<![\d-])(\d{3})-(\d{1,13})-(\d{2})(?![\d-])/g)].map(
    ([value, bank = '', account = '', check = '']) => {
      const isSound = remainderBy97(bank + account.padStart(13, '0') + check) === 1n;
      return { value, confidence: isSound ? 0.98 : 0.6 };
    }
  );
}

const monthNames = [
  'januar januara jan januarja january jänner',
  'februar februara feb februarja february',
  'mart marta mar marec marca march märz',
  'april aprila apr aprilja',
  'maj maja may mai',
  'jun juna juni junij junija june',
  'jul jula juli julij julija july',
  'avgust avgusta avg august aug',
  'septembar septembra sep sept september',
  'oktobar oktobra okt oktober october oct',
  'novembar novembra nov november',
  'decembar decembra dec december dezember dez'
];
const months = new Map(
  monthNames.flatMap((names, index) => names.split(' ').map((name) => [name, index + 1] as const))
);

function findDates(text: string): Candidate<FoundDate>[] {
  const found: Candidate<FoundDate>[] = [];
  const add = (raw: string, [year, month, day]: (string | number | undefined)[], confidence: number) => {
    const iso = isoDay(Number(year), Number(month), Number(day));
    if (iso) found.push({ value: { iso, raw }, confidence });
  };
  for (const [raw, year, , month, day] of text.matchAll(
    /(?<!\d)(\d{4})([-./]) ?(\d{1,2})\2 ?(\d{1,2})(?!\d)/g
  )) {
    add(raw, [year, month, day], 0.95);
  }
  for (const [raw, day, , month, year] of text.matchAll(
    /(?<![\d.])(\d{1,2}) ?([-./]) ?(\d{1,2}) ?\2 ?(\d{4})(?!\d)/g
  )) {
    add(raw, [year, month, day], 0.9);
  }
  for (const [raw, day, name, year] of text.matchAll(
    /(?<!\d)(\d{1,2})\.?\s+(\p{L}{3,10})\.?,?\s+(\d{4})(?!\d)/gu
  )) {
    add(raw, [year, months.get(name!.toLowerCase()), day], 0.95);
  }
  return found;
}

function isoDay(year: number, month: number, day: number) {
  const date = new Date(Date.UTC(year, month - 1, day));
  const isReal = month >= 1 && month <= 12 && day >= 1 && date.getUTCDate() === day;
  return isReal ? date.toISOString().slice(0, 10) : undefined;
}

/** "1.234,56", "1,234.56" and "1 234" are numbers, whichever sign separates the thousands. */
export function readNumber(text: string): number | undefined {
  const compact = text.replace(/\s/g, '');
  const [comma, dot] = [compact.lastIndexOf(','), compact.lastIndexOf('.')];
  let plain = compact;
  if (comma >= 0 && dot >= 0) {
    plain = comma > dot ? compact.replaceAll('.', '').replace(',', '.') : compact.replaceAll(',', '');
  } else if (comma >= 0 || dot >= 0) {
    const separator = comma >= 0 ? ',' : '.';
    const [, ...groups] = compact.split(separator);
    const areThousands = groups.every(({ length }) => length === 3);
    plain =
      areThousands && (groups.length > 1 || separator === '.')
        ? compact.replaceAll(separator, '')
        : compact.replace(separator, '.');
  }
  const number = Number(plain);
  return plain === '' || Number.isNaN(number) ? undefined : number;
}

const currencies: Record<string, string> = { '€': 'EUR', $: 'USD', '£': 'GBP', DIN: 'RSD', KM: 'BAM' };
const currency = String.raw`(?:RSD|EUR|USD|CHF|GBP|BAM|HUF|din|KM)(?!\p{L})|[€$£]`;
// Without its limit, a line of many thousand figures takes minutes.
const figures = String.raw`\d[\d., ]{0,30}\d|\d`;

function findAmounts(text: string): Candidate<FoundAmount>[] {
  const forms = new RegExp(`(?<![\\d.,])(${figures}) ?(${currency})|(${currency}) ?(${figures})`, 'giu');
  return [...text.matchAll(forms)].flatMap(([, before, sign, signBefore, after]) => {
    const amount = readNumber((before ?? after)!);
    const code = (sign ?? signBefore)!.toUpperCase();
    return amount === undefined
      ? []
      : [{ value: { amount, currency: currencies[code] ?? code }, confidence: 0.9 }];
  });
}

function findVatRates(text: string): Candidate<number>[] {
  const tax = String.raw`\b(?:pdv|ddv|vat|ust|mwst)\b`;
  const forms = new RegExp(
    `${tax}[^\\d%\\n]{0,15}(\\d{1,2}(?:[.,]\\d)?) ?%|(?<![\\d.,])(\\d{1,2}(?:[.,]\\d)?) ?% ?${tax}`,
    'gi'
  );
  return [...text.matchAll(forms)].map(([, behind, before]) => ({
    value: Number((behind ?? before)!.replace(',', '.')),
    confidence: 0.9
  }));
}

const genericLabels = ['broj', 'br.', 'no.'];
const numberLabels = [
  ...['faktura br.', 'račun br.', 'ugovor br.', 'otpremnica br.', 'rešenje br.', 'odluka br.'],
  ...['broj fakture', 'broj računa', 'broj ugovora', 'broj dokumenta', 'delovodni broj', 'naš broj'],
  ...['invoice no.', 'invoice number', 'contract no.', 'rechnungsnummer', 'rechnung nr.', 'številka računa'],
  ...genericLabels
].map((label) => ({
  label,
  form: new RegExp(
    // \b knows no "š".
    String.raw`(?<![\p{L}\d])${label.replaceAll('.', '[.]')}\s*[:.-]?\s*([\p{L}\d][\p{L}\d/_.-]{0,30})`,
    'giu'
  )
}));

function findDocumentNumbers(text: string): Candidate<string>[] {
  return numberLabels.flatMap(({ label, form }) =>
    [...text.matchAll(form)]
      .map(([, number]) => number!.replace(/[.,;:]+$/, ''))
      // "Broj računa" is a label itself, and four digits are a year.
      .filter((value) => /\d/.test(value) && !/^\d{4}$/.test(value))
      .map((value) => ({ value, confidence: genericLabels.includes(label) ? 0.65 : 0.9, label }))
  );
}

function findEmails(text: string): Candidate<string>[] {
  return [...text.matchAll(/[\w.+-]{1,64}@[a-z\d-]{1,63}(?:\.[a-z\d-]{1,63}){0,5}\.[a-z]{2,24}\b/gi)].map(
    ([value]) => ({ value, confidence: 0.98 })
  );
}
