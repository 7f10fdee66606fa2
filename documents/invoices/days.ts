import { findLabelled, plain, readingAt, restOf, type Cell, type Reading, type Sheet } from './sheet.ts';

/** How the names of the months begin, in the languages of Europe that write Latin letters. */
const months = [
  /^(jan|gen|ene|sij)/,
  /^(feb|fev|velj)/,
  /^(mar|maa|mrz|ozu)/,
  /^(apr|avr|abr|tra)/,
  /^(maj|may|mai|mei|mag|svi)/,
  /^(jun|juin|giu|lip)/,
  /^(jul|juil|lug|srp)/,
  /^(avg|aug|ago|aou|kol)/,
  /^(sep|set|ruj)/,
  /^(okt|oct|ott|list)/,
  /^(nov|stu)/,
  /^(dec|dez|dic|pro)/
];
const written =
  /(?<![\d.])(\d{4})([-./]) ?(\d{1,2})\2 ?(\d{1,2})(?!\d)|(?<!\d)(\d{1,2}) ?([./-]) ?(\d{1,2}) ?\6 ?(\d{4}|\d{2}\b)/;
const spoken =
  /\b(?:(\d{1,2})(?:st|nd|rd|th)?[.\s-]+([a-z]{3,9})\.?|([a-z]{3,9})\.?\s+(\d{1,2})(?:st|nd|rd|th)?)\s?[,.\s-]\s?(\d{4})\b/;

/** Whether a text is a date and nothing else, or begins with one in words. */
export const isDay = (text: string) =>
  /^(\d{4}([-./])\d\d?\2\d\d?|\d\d?([./-])\d\d?\3\d{4})\.?$/.test(text) ||
  spoken.exec(plain(text))?.index === 0;

type ReadDay = (cell: Cell) => string | undefined;

/** Dates with slashes put the month first in some countries: one day above 12 tells which it is. */
function dayReader({ cells }: Sheet): ReadDay {
  const slashed = cells.flatMap(({ text }) => [...text.matchAll(/\b(\d{1,2})\/(\d{1,2})\/\d{2}/g)]);
  const isMonthFirst =
    slashed.some(([, , second]) => Number(second) > 12) && !slashed.some(([, first]) => Number(first) > 12);

  return ({ key }) => {
    const inFigures = written.exec(key);
    const inWords = spoken.exec(key);
    const match = inFigures && (!inWords || inFigures.index <= inWords.index) ? inFigures : inWords;
    if (!match || match.index > 25) return;
    if (match === inWords) {
      const [, day, name, otherName, otherDay, year] = match;
      const month = months.findIndex((sign) => sign.test((name ?? otherName)!)) + 1;
      return dayOf(year, month, day ?? otherDay);
    }
    const [, year, , month, day, first, mark, second, end] = match;
    if (year) return dayOf(year, month, day);
    return isMonthFirst && mark === '/' ? dayOf(end, first, second) : dayOf(end, second, first);
  };
}

function dayOf(...parts: (string | number | undefined)[]) {
  const [year, month, day] = parts.map(Number) as [number, number, number];
  const date = new Date(Date.UTC(year < 100 ? 2000 + year : year, month - 1, day));
  return month > 0 && date.getUTCMonth() === month - 1 ? date.toISOString().slice(0, 10) : undefined;
}

const issueLabel =
  /\b(datum (i (mesto|mjesto|vrijeme) )?(izdavanja|fakture|racuna|fakturisanja|izstavljanja|dokumenta|izdaje)|(rechnungs|ausstellungs|beleg)-?datum|(invoice|issue|bill|tax)\s?date|date (issued|of issue|de (la )?fact\w+|d'emission)|issued (on|at)|factuur\s?datum|(?<!gg )data (fattura|documento|emissione|di emissione)|fecha de (factura|emision)|kelte|data wystawienia|datum vystaveni)\b[\s:/]*/;
const looseIssueLabels = [
  /^(datum|date|dated|dana|data|fecha)\b[\s:]*$|^(datum|date|dated|data|fecha)\b[\s:]+(?=\d|[a-z]{3})/,
  // "Bremen, den 7. Mai 2026"
  /^[a-z .-]{3,30}, (den |dana |dne |le |li )?(?=\d)/,
  /^(?!.*(bestell|auftrag|order|liefer|ugovor|narudz|ponud|angebot)).*\b(vom|od|from|dated|del|du)\s+(?=\d)/
];
const dueLabels = [
  /\b(rok (placanja|za placanje|za uplatu|placila)|datum (dospeca|dospijeca|valute|zapadlosti|placanja|splatnosti)|dospece|dospijece|dospeva|valuta( placanja)?|placanje do|zapadlost|zahlbar bis( zum)?|zahlungsziel|fallig(keit|keitsdatum)?( am| bis)?|(?<!amount |balance |total )due( date| on| by|:|$)|due (on|by)|date due|pay(ment|able)? (until|due|by)|remit until|vervaldatum|scadenza|date d'echeance|echeance|vencimiento|fizetesi hatarido|termin platnosci|rok na pla\S+)\b[\s:/]*/,
  /\b(bis( zum| spatestens)?|until|by)\b[\s:]*(?=\d)/
];

/** For telling labels from names. */
export const dayLabels = [issueLabel, looseIssueLabels[0]!, dueLabels[0]!];

export function findDays(sheet: Sheet, number: Reading<string> | undefined) {
  const read = dayReader(sheet);
  const issueDate = findIssueDate(sheet, read, number);
  return { issueDate, dueDate: findDueDate(sheet, read, issueDate) };
}

function findIssueDate(sheet: Sheet, read: ReadDay, number: Reading<string> | undefined) {
  const labelled = findLabelled(sheet, [issueLabel], read);
  if (labelled) return labelled;
  const beside = number && findBehind(sheet, read, number.value);
  if (beside) return beside;
  const loose = findLabelled(sheet, looseIssueLabels, read);
  if (loose) return { ...loose, confidence: loose.confidence * 0.85 };

  // The one nearest to the number, else the first on the paper.
  const distance = (cell: Cell) =>
    number?.place ? Math.abs(cell.y - number.place.y) + Math.abs(cell.page - number.place.page) * 1000 : 0;
  const [nearest] = sheet.cells
    .filter((cell) => read(cell) && !dueLabels[0]!.test(cell.key))
    .sort((one, other) => distance(one) - distance(other));
  return nearest && readingAt(nearest, read(nearest)!, 0.5);
}

/** "Račun br. 118 od 2. 3. 2026." */
function findBehind(sheet: Sheet, read: ReadDay, number: string) {
  const title = sheet.cells.find(({ text }) => text.includes(number));
  const rest = title && restOf(title, title.key.indexOf(plain(number)) + number.length);
  const day = rest && read(rest);
  return day ? readingAt(rest, day, 0.85) : undefined;
}

const term = /\b(\d{1,3}) ?(?:dana|dan|dni|tagen?|days|gg|giorni|jours|dagen|dias|nap)\b|\bnet (\d{1,3})\b/g;
const paymentClause =
  /\b(placanj|platiti|uplat|zahl|uberweis|pay|transfer the|placil|net\b|netto|terms|bonifico|paiement|pagamento|betaling)/;

function findDueDate(sheet: Sheet, read: ReadDay, issued: Reading<string> | undefined) {
  const labelled = findLabelled(sheet, dueLabels, read);
  if (labelled || !issued) return labelled;
  const daysIn = ({ key }: Cell) =>
    // Sooner is for those who take a discount for it.
    Math.max(0, ...[...key.matchAll(term)].map(([, days, net]) => Number(days ?? net)));
  const later = (days: number) =>
    days > 0 && days <= 180
      ? new Date(Date.parse(issued.value) + days * 86_400_000).toISOString().slice(0, 10)
      : undefined;

  const behindLabel = findLabelled(sheet, [dueLabels[0]!, /^(payment )?terms\b[\s:]*/], (cell) =>
    later(daysIn(cell))
  );
  if (behindLabel) return { ...behindLabel, confidence: behindLabel.confidence * 0.8 };
  const clause = sheet.cells.find((cell) => daysIn(cell) > 0 && paymentClause.test(cell.key));
  const day = clause && later(daysIn(clause));
  return day ? readingAt(clause, day, 0.6) : undefined;
}
