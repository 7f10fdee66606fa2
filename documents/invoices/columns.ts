import { overlap, type Cell, type Place, type Sheet } from './sheet.ts';

/** How the heads of the columns are called in tables of goods and services. */
export const columnWords = {
  name: /\b(naziv|opis|artikl?\w*|uslug[ae]|services?|description|goods|items?|article|title|product|produkt|bezeichnung|beschreibung|leistung\w*|designation|omschrijving|nazov|descrizione|descripcion|megnevezes|nazwa|position)\b/,
  quantity:
    /\b(kolicina|kol|quantity|qty|menge|anzahl|hours|stunden|nombre|aantal|hoeveelheid|mnozstvi|quantita|q\.?ta|qte|quantite|cantidad|menny|mennyiseg|ilosc)\b/,
  unit: /\b(jm|jmj|j\.m|mj|unit|einheit|enota|em|u\.m)\b\.?$/,
  price:
    /\b(cena|cijena|prod\. cena|mpc|price|rate|preis|einzelpreis|nettopreis|unit cost|p\.u|satz|prijs|prezzo|prix|precio|egysegar)\b/,
  discount: /\b(popust|rabatt?|discount|sconto|remise|korting)\b/,
  rate: /\b(pdv|porez|ddv|vat|ust|mwst|steuersatz|steuer|tax|btw|iva|tva|afa)\b/,
  total:
    /\b(osnovica|osnova|iznos|ukupno|vrednost|total|amount|netto|nettowert|net|summe|betrag|gesamt|znesek|skupaj|price|preis|bedrag|nettobetrag|entgelt|montant|importo|importe|brutto|wartosc)\b/
};
type ColumnKind = keyof typeof columnWords;

export type TableHead = { line: number; cells: Partial<Record<ColumnKind, Cell>> };

/** The line that names most columns. */
export function findHead({ lines }: Sheet): TableHead | undefined {
  const heads = lines.flatMap((line, index) => {
    const titles = line.cells.filter(({ text }) => !/\d[.,]\d|\d{4}/.test(text) && text.length < 60);
    const key = titles.map((cell) => cell.key).join(' ');
    const kinds = (Object.keys(columnWords) as ColumnKind[]).filter((kind) => columnWords[kind].test(key));
    const isNamed = kinds.includes('name') || kinds.length > 3;
    const isHead = titles.length > 1 && isNamed && kinds.includes('total');
    if (!isHead) return [];
    const cells = Object.fromEntries(
      kinds.map((kind) => [kind, titles.findLast((cell) => columnWords[kind].test(cell.key))])
    );
    return [{ line: index, cells, score: kinds.length }];
  });
  return heads.sort((one, other) => other.score - one.score)[0];
}

export const isUnder = (number: Pick<Place, 'x' | 'w'>, head: Cell | undefined) =>
  Boolean(head && overlap(number, head) > -head.h / 2);
