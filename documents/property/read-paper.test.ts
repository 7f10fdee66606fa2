/*
 * Checks the reading of property papers in two ways: by shares over the whole of `papers.txt`, and
 * by single sentences that each pin one rule. The table at the head of that file becomes `places`,
 * and the index and types made from it once are shared by the tests; those that need other places
 * build an index of their own from a copy. Papers with a layout go through `pageOf`, which turns
 * typed rows into words with positions, while short sentences are given as bare text without
 * pages. Confidence matters as much as the value: 0.9 is the line from which a value counts as
 * sure, so tests ask for doubt as strictly as for certainty.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import type { ReadPage } from '../reading/read-document.ts';
import { placeIndex, type PaperPlace } from './place-index.ts';
import { findPlaces, readPaper, readValues } from './read-paper.ts';
import { paperTypes, type OwnType } from './types.ts';

/**
 * `papers.txt` has the places of a portfolio, then papers in four languages: what each of them is, where it belongs and
 * what it says. "place=" alone stands for none, "end=" for a value that the paper doesn't tell.
 */
const [table = '', ...papers] = readFileSync(new URL('./papers.txt', import.meta.url), 'utf8').split(
  /^=== /m
);

/**
 * The first row holds the headings and is skipped. Rows may end early, as cells left out become
 * empty strings; only an empty parent becomes null, which marks a place that lies in no other.
 */
const places = table
  .trim()
  .split('\n')
  .slice(1)
  .map((row): PaperPlace => {
    const cells = row.split('|').map((cell) => cell.trim());
    const [id = '', parent, type, display_name = '', reference = '', registry_reference = '', ...more] =
      cells;
    const [unit_reference = '', address_line = '', postal_code = '', city = ''] = more;
    const place = {
      id,
      parent_id: parent || null,
      entity_type: type as PaperPlace['entity_type'],
      display_name
    };
    return { ...place, reference, registry_reference, unit_reference, address_line, postal_code, city };
  });

/**
 * A piece of text with its box in the units of the page, measured from the top left corner. It can
 * hold several words, which `wordsOf` parts later.
 */
type Cell = { text: string; x: number; y: number; w: number; h: number };

/** "80,96 24x404 UGOVOR" stands where it was printed; cells without a place are typed below and beside each other. */
function pageOf(text: string, number: number): ReadPage {
  // Without a heading such as "--- 500 x 1000" the page is 600 by 840. The groups matched are
  // strings, hence the `Number` at the end.
  const [, width = 600, height = 840] = /^--- (\d+) x (\d+)/.exec(text) ?? [];
  const rows = text
    .replace(/^---.*\n/, '')
    .trim()
    .split('\n');
  const columns = rows.map((row) => row.split(/ ?\| ?/));
  // A column starts at 40 plus the width of all columns before it, each as wide as its longest
  // cell at 5 a letter, and a gap of 22. Only cells with another one to their right are measured,
  // so a long line of plain text pushes nothing aside. With "Rent | 900 EUR" as the only row, the
  // second column starts at 40 + 4 * 5 + 22 = 82.
  const startOf = (column: number) =>
    Array.from({ length: column }, (_none, at) =>
      Math.max(...columns.map((row) => (row.length > at + 1 ? row[at]!.length * 5 + 22 : 0)))
    ).reduce((sum, one) => sum + one, 40);
  const cells = columns.flatMap((row, line) =>
    row.map((cell, column): Cell => {
      // The order is top, left, then height by width: "80,96 24x404 UGOVOR" stands at y 80 and x
      // 96, is 24 high and 404 wide.
      const [, y, x, h, w, printed] = /^(\d+),(\d+) (\d+)x(\d+) (.*)$/.exec(cell) ?? [];
      if (printed) return { text: printed, x: Number(x), y: Number(y), w: Number(w), h: Number(h) };
      // Typed rows are 14 apart and 10 high. The row's number counts printed rows too, so mixing
      // both kinds on a page can put them on top of each other.
      return { text: cell, x: startOf(column), y: 40 + line * 14, w: cell.length * 5, h: 10 };
    })
  );
  return { number, width: Number(width), height: Number(height), words: cells.flatMap(wordsOf) };
}

/**
 * Shares the width evenly among the letters, blanks included, and gives each word the part it
 * covers. All words keep the top and height of their cell. An empty cell divides by zero, but as
 * no word matches in it, nothing comes of that.
 */
function wordsOf({ text, x, w, ...line }: Cell) {
  const letter = w / text.length;
  return Array.from(text.matchAll(/\S+/g), ({ index, 0: word }) => ({
    text: word,
    x: x + index * letter,
    w: word.length * letter,
    ...line
  }));
}

/**
 * The lookahead splits before each line that begins with "---" and leaves that line with its page,
 * where `pageOf` needs it for the size. Pages count from 1; a text without such lines is a single
 * page.
 */
const documentOf = (text: string) => ({
  text,
  pages: text.split(/^(?=---)/m).map((page, at) => pageOf(page, at + 1))
});

const field = (
  key: string,
  data_type: OwnType['keypoints'][number]['data_type'],
  label: string,
  more = ''
) => ({
  key,
  data_type,
  label,
  labelsText: more
});
const validity = [
  field('valid_from', 'date', 'Važi od', 'Valid from\nGültig ab\nVelja od'),
  field('valid_until', 'date', 'Važi do', 'Valid until\nExpiry date\nGültig bis\nVelja do'),
  field('coverage', 'string', 'Pokriće', 'Coverage\nDeckung\nKritje')
];
const ownTypes: OwnType[] = [
  {
    key: 'insurance',
    name: 'Polisa osiguranja',
    aliasesText: 'Insurance policy',
    retired: false,
    keypoints: validity
  },
  {
    key: 'energy',
    name: 'Energetski sertifikat',
    aliasesText: 'Energieausweis',
    retired: false,
    keypoints: validity
  }
];
const types = paperTypes(ownTypes);
const index = placeIndex(places);

/**
 * Spaces, points and hyphens don't count in a comparison, so "2026-03-01" equals "20260301". An
 * amount has to be written in `papers.txt` as JavaScript prints it: 1250.5 becomes "12505", but
 * 1250.50 would become "125050" and count as wrong.
 */
const letters = (text: string) => text.toLowerCase().replace(/[^\p{L}\d]/gu, '');

test('knows what papers are, where they belong and what they say, and is never sure of what is wrong', () => {
  // Each pair holds the right ones first, then all.
  const counts = { types: [0, 0], places: [0, 0], values: [0, 0] };
  const faults: string[] = [];
  const surelyWrong: string[] = [];
  let surelyRight = 0;
  // A wrong answer is always a fault, and from 0.9 on also one that nobody would have looked at.
  // Places are counted without a confidence, so they can lower their share but never be surely
  // wrong.
  const count = (what: keyof typeof counts, isRight: boolean, fault: string, confidence = 0) => {
    counts[what][1]! += 1;
    if (isRight) counts[what][0]! += 1;
    else faults.push(fault);
    if (!isRight && confidence >= 0.9) surelyWrong.push(fault);
  };
  for (const paper of papers) {
    // The head is "name: type; facts" on one line, and all below it is the paper. A head in
    // another form matches nothing and throws here, so a mistyped paper can't be passed over in
    // silence.
    const [, name, type, facts, text = ''] = /^(.*?): (\w+); (.*)\n([^]*)$/.exec(paper)!;
    const read = readPaper(documentOf(text), types, index);
    const given = read.type?.key ?? 'none';
    count('types', given === type, `${name} is ${given}`, read.type?.confidence);
    for (const fact of facts!.split('; ')) {
      const [key, wanted = ''] = fact.split('=');
      if (key === 'place') {
        // Places below 0.5 are taken as not found. Ids are sorted before they are joined, so
        // several wanted ones must stand in `papers.txt` in that order, with a blank between them.
        // "place=" asks for the empty string, which is what no places give.
        const found = read.places.filter(({ confidence }) => confidence >= 0.5).map(({ id }) => id);
        count('places', found.sort().join(' ') === wanted, `${name} belongs to ${found}`);
        continue;
      }
      // A value that wasn't read becomes an empty string, which is right where the fact is empty,
      // as in "end=".
      const { value = '', confidence } = read.values.find((one) => one.key === key) ?? {};
      const told = typeof value === 'object' ? `${value.amount} ${value.currency}` : String(value);
      const isRight = letters(told) === letters(wanted);
      count('values', isRight, `${name}: ${key} is ${told}`, confidence);
      // A value rightly left out doesn't count as sure, yet it is among all values by which this
      // number is divided below.
      if (isRight && told && confidence! >= 0.9) surelyRight += 1;
    }
  }
  const share = ([right, all]: number[]) => right! / all!;
  // Compared with an empty list rather than by length, so that a failure prints which values were
  // wrong.
  expect(surelyWrong).toEqual([]);
  // Texts, such as a tenant's name, are never sure.
  expect(surelyRight / counts.values[1]!).toBeGreaterThan(0.55);
  // The share has to be above 0.95, so 19 right of 20 is already too few. All faults are printed,
  // whichever of the shares fails.
  expect(share(counts.types), faults.join('\n')).toBeGreaterThan(0.95);
  expect(share(counts.places), faults.join('\n')).toBeGreaterThan(0.95);
  expect(share(counts.values), faults.join('\n')).toBeGreaterThan(0.95);
});

/**
 * None of the own types above is a lease, so this one has to come with `paperTypes` itself.
 */
const lease = types.find(({ key }) => key === 'lease')!;
const told = (text: string, key: string, type = lease) =>
  readValues({ text, pages: [] }, type).find((value) => value.key === key);

// Each sentence has a value that can be read but also a reason to doubt it. Of the rents £900 and
// £950, for instance, both have the same meaning and differ, so `pick` holds the better one down
// to `mostUnproven`.
test.each([
  ['a rent for a week', 'rent', 'Rent: £425.00 per week'],
  ['a rent for a quarter', 'rent', 'Zakupnina iznosi 7.500,00 EUR kvartalno.'],
  ['a rent for a year', 'rent', 'Der Mietzins beträgt jährlich € 8.280,00.'],
  ['a rent that tells no period', 'rent', 'Najemnina: 900 EUR'],
  ['a rent for each of several things', 'rent', 'Zakupnina po stolu iznosi 120 EUR mesečno.'],
  ['a rent in a case', 'rent', 'Za vreme radova, zakupnina iznosi 700 EUR mesečno.'],
  ['one of two rents', 'rent', 'Rent: £900 per month\nThe rent is £950 per month.'],
  ['a rent below a doubtful heading', 'rent', 'Predlog uslova\nMesečna zakupnina: 900 EUR'],
  ['a deposit that is struck out', 'deposit', 'Depozit: 3.200 EUR (nije ugovoren)'],
  ['the lease of something else', 'start', 'Закуп гараже почиње 01.05.2026.'],
  ['the end of something else', 'end', 'Ende des Staffelzeitraums: 30.04.2029'],
  ['a validity that may be that of a passport', 'end', 'Tenant: Owen Blythe\nValid until: 14 May 2031'],
  ['a day that is another one in America', 'start', 'Commencement date: 03/04/2026\nMonthly rent: €900']
])('is never sure of %s', (_what, key, text) => {
  // The value must still be found: one that is missing throws here, so dropping doubtful values
  // wouldn't pass.
  expect(told(text, key)!.confidence).toBeLessThan(0.9);
});

test.each([
  ['start', 'Stan 5, Ružina 8, Subotica, izdaje se od 01.12.2026. na neodređeno vreme.'],
  ['end', 'Закуп почиње 1. маја 2026. године и траје до 30. априла 2028. године.'],
  ['rent', 'Die Miete beträgt 690,00 EUR monatlich und ist im Voraus zahlbar.'],
  ['rent', 'Mesečna najemnina znaša 1.750,00 EUR brez DDV.'],
  ['deposit', 'The Tenant has paid a deposit of £946.']
])('is sure of the %s that is plainly said: %s', (key, text) => {
  expect(told(text, key)!.confidence).toBeGreaterThanOrEqual(0.9);
});

// The end is said nowhere and has to be reckoned. A term ends on the day before its start comes
// round again: 12 months from 1 June 2026 last until 31 May 2027. A month from 31 January ends on
// 28 February, as there is no 31st to count to. `readFields` gives such values a trust of 0.8,
// which keeps them below 0.9.
test.each([
  ['2026-06-01', '2027-05-31', 'Term: 12 months from 1 June 2026'],
  ['2026-01-31', '2026-02-28', 'Zakup se zaključuje na mesec dana, počev od 31.01.2026.'],
  ['2026-02-01', '2031-01-31', 'Mietdauer: fünf Jahre ab 01.02.2026'],
  ['2026-10-01', '2028-03-31', 'Pogodba velja od 1. 10. 2026 za 18 mesecev.']
])('reckons from %s until %s, and is not sure: %s', (start, end, text) => {
  expect([told(text, 'start')?.value, told(text, 'end')]).toMatchObject([start, { value: end }]);
  expect(told(text, 'end')!.confidence).toBeLessThan(0.9);
});

// Only for a lease is the last day the one before: the same twelve months would there end on
// 2027-01-31.
test('a policy that holds for a year ends as the same day begins', () => {
  const policy = types.find(({ key }) => key === 'insurance')!;
  const text = 'Осигурање траје 12 месеци од 01.02.2026.';
  expect(told(text, 'valid_until', policy)?.value).toBe('2027-02-01');
});

/**
 * Without a key no type is found, so the places are weighed as for a paper of unknown kind, and
 * there are no proposals.
 */
const belongs = (text: string, key?: string, list = index) =>
  findPlaces(
    { text, pages: [] },
    list,
    types.find((type) => type.key === key)
  );

// An empty id at the end asks that nothing be found. Where a flat is wanted, its building mustn't
// come with it: `nearest` drops each place in which another one found lies.
test.each([
  ['a shortened street and town', 'Mesto osiguranja: Bul. kralja Petra I br. 12, N. Sad', 'topola'],
  [
    'the neighbour with a letter behind its number',
    'Objekat: Bulevar kralja Petra I 12 a, Novi Sad',
    'topola-b'
  ],
  ['another script and case', 'Зграда се налази у Ружиној 8 у Суботици', 'ruzina'],
  ['the number in front', 'The building at 30 Kneza Mutimira Street, Belgrade', 'mutimira'],
  ['letters that German writes in two ways', 'Liegenschaft Muellerstr. 5, 6020 Innsbruck', 'muller'],
  ['initials', 'Lokacija: Bul. M. Pupina 10, Beograd', 'pupin'],
  ['a house without a number', 'Magacin u Industrijskoj zoni b.b., Sremska Mitrovica', 'zona'],
  ['a slip of the pen', 'Objekat: Primoraska 45, Novi Sad', 'dunav'],
  ['a flat behind the number of the house', 'Stan: Ružina 8/15, Subotica', 'ruzina-15'],
  [
    'a plot beside that of a neighbour',
    'na parceli 4471/5 KO Novi Sad I, uz međa sa parcelom 4471/2',
    'topola-b'
  ],
  ['a reference of figures, behind a word for it', 'Objekat 0012: pregled krova', 'pupin'],
  ['no unit that is only the end of a word', 'Upotreba objekta Primorska 45, Novi Sad', 'dunav'],
  ['no such number', 'Stanje brojila: 0012', ''],
  ['no such house', 'Objekat: Ružina 18, Subotica', ''],
  ['no such town', 'Objekat: Ružina 8, 11000 Beograd', '']
])('finds places by %s', (_what, text, wanted) => {
  const found = belongs(text).places.filter(({ confidence }) => confidence >= 0.5);
  expect(found.map(({ id }) => id).join(' ')).toBe(wanted);
});

// A lease found by its reference is kept without any building to support it, so a wrong match
// would go straight through. The added lease "5" is there to tempt: neither the number of the
// annex nor the day of a date may find it.
test.each([
  ['ugovora o zakupu ZAK 2024 / 17', ['zakup-lipa']],
  ['уговора о закупу заведеног под бројем 88/24', ['short']],
  ['br. 5 ugovora o zakupu br. 77/25', []],
  ['ugovora o zakupu od 5. maja 2024.', []]
])('an annex finds its lease by the number of the contract alone: Aneks %s', (text, wanted) => {
  const [one] = places.filter(({ id }) => id === 'zakup-lipa');
  const more = ['88/24', '5'].map((reference) => ({
    ...one!,
    id: 'short',
    display_name: 'Kiosk',
    reference
  }));
  // No confidence is asked here, so even a weak find of a wrong lease fails.
  const found = belongs(`Aneks ${text}`, 'lease', placeIndex([...places, ...more])).places;
  expect(found.map(({ id }) => id)).toEqual(wanted);
});

// Naming a neighbour leaves both units at 0.85, just below what counts without a person, while
// units let together reach 0.9.
test.each([
  ['the neighbour that a lease names', 'lokal 2, koji koristi ulaz iz lokala 1', [0.85, 0.85]],
  ['both that are let together', 'lokal 1 (42 m²) i lokal 2', [0.9, 0.9]],
  ['several behind one word', 'lokale 1 i 2', [0.9, 0.9]]
])('counts without a person: %s', (_what, premises, wanted) => {
  // The second unit is a copy of the first and so lies in the same building, which leaves the
  // number alone to tell them apart.
  const [one] = places.filter(({ id }) => id === 'topola-l1');
  const two = { ...one!, id: 'topola-l2', display_name: 'Lokal 2', unit_reference: 'L2' };
  const text = `Predmet zakupa: ${premises}, Bulevar kralja Petra I 12, Novi Sad`;
  const found = belongs(text, 'lease', placeIndex([...places, two])).places;
  // Cut off at 0.9, so that a wanted 0.9 means "at least", while 0.85 has to be met exactly.
  expect(found.map(({ confidence }) => Math.min(0.9, confidence))).toEqual(wanted);
});

// In the second round both places fit the words equally, and only the one in use may be given, not
// both.
test('a paper about a place out of use stays with it, unless another place has its name now', () => {
  const sold = places.map((place) => ({ ...place, is_archived: place.id === 'ruzina-15' }));
  const another = { ...places.find(({ id }) => id === 'ruzina-15')!, id: 'new' };
  for (const [list, wanted] of [
    [sold, 'ruzina-15'],
    [[...sold, another], 'new']
  ] as const) {
    const found = belongs('Predmet zakupa je stan broj 15, Ružina 8, Subotica', 'lease', placeIndex(list));
    expect(found.places.map(({ id }) => id)).toEqual([wanted]);
  }
});

// The lists must match in length as well, so a proposal for the policyholder's seat at Futoški put
// 2 would fail the first check.
test('proposes the building and the unit that a paper is about and nobody has entered, but no seats', () => {
  const policy =
    'Ugovarač: Lipov gaj d.o.o., Futoški put 2, Novi Sad\nMesto osiguranja: Šumadijska 14, 24000 Subotica';
  expect(belongs(policy, 'insurance').proposals).toMatchObject([
    { entity_type: 'building', address_line: 'Šumadijska 14', postal_code: '24000', city: 'Subotica' }
  ]);
  // Streets and towns come back in their basic form, in Latin script and with their accents: "u
  // Backoj Palanci" gives "Bačka Palanka". A line break inside the name doesn't cut it, and an
  // address said twice is proposed once, with the town that only the second mention tells.
  for (const [text, line, city] of [
    ['Mesto osiguranja: Bul. kralja Aleksandra br. 73, Beograd', 'Bul. kralja Aleksandra br. 73', 'Beograd'],
    ['Mesto osiguranja: bul. kralja\nAleksandra br. 73, Beograd', 'bul. kralja Aleksandra br. 73', 'Beograd'],
    ['Предмет закупа је стан у улици Шумадијској 14 у Суботици', 'Šumadijska 14', 'Subotica'],
    ['Mesto osiguranja: Trgu Nikole Pašića 5 u Kragujevcu', 'Trg Nikole Pašića 5', 'Kragujevac'],
    ['Mesto osiguranja: Cvetna 3 u Šapcu', 'Cvetna 3', 'Šabac'],
    ['Mesto osiguranja: Cvetna 3 u Backoj Palanci', 'Cvetna 3', 'Bačka Palanka'],
    ['Mesto osiguranja: ulica Cvetna 3. Zgrada u Cvetnoj 3 u Nišu je nova.', 'Cvetna 3', 'Niš']
  ])
    expect(belongs(text!, 'insurance').proposals).toMatchObject([{ address_line: line, city }]);
  // The building is known here, so only the flat is proposed, below it. `findIn` looks for units
  // only where exactly one building is left.
  expect(
    belongs('Predmet zakupa je stan broj 7 u ulici Ružinoj 8 u Subotici', 'lease').proposals
  ).toMatchObject([
    { entity_type: 'unit', parent_id: 'ruzina', display_name: 'Stan broj 7', unit_reference: '7' }
  ]);
});

// The added type stands last in the list, so taking the first that fits wouldn't pass.
test('of two types with the same names the one that people have added is meant', () => {
  const [insurance] = ownTypes;
  const both = paperTypes([insurance!, { ...insurance!, key: 'flats' }]);
  const policy = 'POLISA OSIGURANJA\nVaži od: 01.03.2026.\nVaži do: 01.03.2027.';
  expect(readPaper({ text: policy, pages: [] }, both, index).type?.key).toBe('flats');
});

test('a portfolio can have kinds and fields that nobody else has', () => {
  // Takes the first type of the list, so this relies on one's own types standing before any
  // others.
  const [service] = paperTypes([
    {
      key: 'pool',
      name: 'Ugovor o održavanju bazena',
      aliasesText: 'Pool service agreement',
      retired: false,
      keypoints: [
        field('provider', 'string', 'Izvođač', 'Contractor'),
        field('visits', 'integer', 'Broj poseta godišnje'),
        field('price', 'decimal', 'Cena'),
        field('has_heating', 'boolean', 'Grejanje'),
        field('opened', 'date', 'Otvaranje sezone')
      ]
    }
  ]);
  const text = `UGOVOR O ODRŽAVANJU BAZENA
Izvođač: Plavi talas d.o.o.
Broj poseta godišnje: 24
Cena: 1.250,50 EUR
Grejanje: da
Otvaranje sezone: 15.05.2026.`;
  expect(readPaper({ text, pages: [] }, [service!], index).type?.key).toBe('pool');
  const values = readValues({ text, pages: [] }, service!);
  // Values come in the order of the type's fields. The currency behind the price is allowed but
  // not kept, as the field is a plain decimal. "d.o.o." keeps its last point, because `readField`
  // cuts one off only behind three small letters in a row.
  expect(values.map(({ key, value }) => [key, value])).toEqual([
    ['provider', 'Plavi talas d.o.o.'],
    ['visits', 24],
    ['price', 1250.5],
    ['has_heating', true],
    ['opened', '2026-05-15']
  ]);
});

test('a value shows its words, a box for each line they stand in', () => {
  // The date breaks over two rows that are 15 apart. That is more than 0.6 of the height of 10, so
  // `valueOf` begins a second box.
  const page = pageOf(
    '--- 500 x 1000\n100,50 10x200 Ovaj energetski pasoš važi do 31. decembra\n115,50 10x50 2030.',
    1
  );
  const [value] = readValues({ text: '', pages: [page] }, types[1]!);
  expect(value).toMatchObject({
    key: 'valid_until',
    value: '2030-12-31',
    page: 1,
    quote: 'Ovaj energetski pasoš važi do 31. decembra 2030.'
  });
  expect(value!.boxes).toHaveLength(2);
  // Shares of a page of 500 by 1000: the year stands at x 50 and y 115, 50 wide and 10 high.
  expect(value!.boxes[1]).toMatchObject({ x: 0.1, y: 0.115, width: 0.1, height: 0.01 });
});

test('12,000 places and a text made to keep the rules busy hold nobody up', async () => {
  const streets = ['Bulevar oslobođenja', 'Partizanska cesta', 'Hauptstraße', 'Kneza Miloša', 'Mill Lane'];
  // Place number `at` gets street `at % 5`, so 2002 lies in Hauptstraße and no other place has its
  // house number.
  const many = Array.from({ length: 12_000 }, (_none, at) => ({
    ...places[0]!,
    id: `b${at}`,
    display_name: `Zgrada ${at}`,
    reference: `OB-${at}`,
    address_line: `${streets[at % 5]} ${at}`
  }));
  // Building the index counts as well, then fifty searches in it. The repeated sentence holds 4000
  // dates, so a rule that compares each with every other, or a pattern that runs on to the end
  // from each of them, would show here.
  const work = await workOf(() => {
    const large = placeIndex(many);
    for (let round = 0; round < 50; round++) {
      const found = findPlaces({ text: 'Objekat: Hauptstr. 2002, Novi Sad', pages: [] }, large);
      expect(found.places).toMatchObject([{ id: 'b2002' }]);
    }
    readPaper(
      { text: `Polisa osiguranja\n${'Trajanje od 1.1.2020 do 1.1.2021 '.repeat(2000)}`, pages: [] },
      types,
      large
    );
  });
  expect(work).toBeLessThan(10_000);
});
