import { daysIn, hasMonthFirst } from '../reading/days.ts';
import { roleOf } from './amounts.ts';
import { findLabelled, plain, readingAt, restOf, type Cell, type Reading, type Sheet } from './sheet.ts';

type ReadDay = (cell: Cell) => string | undefined;

/** Behind more words a date is that of something else. */
const furthest = 25;

function dayReader({ cells }: Sheet): ReadDay {
  const isMonthFirst = hasMonthFirst(cells.map(({ text }) => text));
  return ({ key }) => {
    const first = daysIn(key.slice(0, 100), isMonthFirst).next().value;
    return first && first.index <= furthest ? first.day : undefined;
  };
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
  // Sooner is for those who take a discount for it, and that alone says nothing of the others.
  const daysIn = ({ key }: Cell) => {
    const terms = [...key.matchAll(term)].map(([, days, net]) => Number(days ?? net));
    const isEarly = terms.length === 1 && roleOf(key) === 'early' && !/\bnett?o?\b/.test(key);
    return isEarly ? 0 : Math.max(0, ...terms);
  };
  const later = (days: number) =>
    days > 0 && days <= 180
      ? new Date(Date.parse(issued.value) + days * 86_400_000).toISOString().slice(0, 10)
      : undefined;

  // Nothing is surer than the day from which it is reckoned.
  const sure = (confidence: number) => Math.min(confidence, issued.confidence);
  const behindLabel = findLabelled(sheet, [dueLabels[0]!, /^(payment )?terms\b[\s:]*/], (cell) =>
    later(daysIn(cell))
  );
  if (behindLabel) return { ...behindLabel, confidence: sure(behindLabel.confidence * 0.8) };
  const clause = sheet.cells.find((cell) => daysIn(cell) > 0 && paymentClause.test(cell.key));
  const day = clause && later(daysIn(clause));
  return day ? readingAt(clause, day, sure(0.6)) : undefined;
}
