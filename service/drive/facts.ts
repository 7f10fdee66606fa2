import type { DocumentKind } from '#contract/drive-search.ts';
import { foldLetters } from '#domain/search-text.ts';

export type Facts = {
  doc_type: DocumentKind;
  /** Of the invoice, the contract or whatever it is. */
  number: string;
  amount: number | null;
  currency: string;
  doc_date: string;
  due_date: string;
  vendor: string;
  buyer: string;
  parties: string[];
  start_date: string;
  end_date: string;
  buyer_tax_id: string;
  seller_tax_id: string;
};

/** How documents name themselves, in Serbian, Slovenian, English and German; the more special ones first. */
export const kindWords: [DocumentKind, RegExp][] = [
  ['proforma', /\b(predracun\w*|profaktur\w*|proforma)/],
  ['credit_note', /\b(knjizno odobrenj\w*|dobropis\w*|credit note|gutschrift)/],
  ['debit_note', /\b(knjizno zaduzenj\w*|bremepis\w*|debit note)/],
  ['delivery_note', /\b(otpremnic\w*|dobavnic\w*|delivery note|lieferschein)/],
  ['bank_statement', /\b(izvod\w*|bancni izpisek|bank statement|kontoauszug)/],
  ['payment_order', /\b(nalog\w* za (prenos|uplatu|isplatu|placanj\w*)|placilni nalog|payment order)/],
  ['travel_order', /\b(putn\w+ nalo\w+|potn\w+ nalo\w+|travel order)/],
  ['tax_return', /\b(poresk\w+ prijav\w*|davcn\w+ napoved\w*|tax return|steuererklarung|ppp-?pd\w*|popdv)/],
  ['dunning', /\b(opomen\w*|opomin\w*|dunning|payment reminder|mahnung)/],
  ['warranty', /\b(garantn\w+ list\w*|garancijsk\w+ list\w*|warranty|garantie)/],
  ['minutes', /\b(zapisni\w+|minutes of|protokoll)/],
  ['decision', /\b(resenj\w*|odluk\w*|odlocb\w*|sklep\b|decision|bescheid)/],
  ['certificate', /\b(potvrd\w*|uverenj\w*|sertifikat\w*|potrdil\w*|certificate|zertifikat)/],
  ['internal_act', /\b(pravilnik\w*|internal act|richtlinie)/],
  ['contract', /\b(ugovor\w*|aneks\w*|pogodb\w*|contract\w*|agreement\w*|vertrag\w*)/],
  ['offer', /\b(ponud\w*|ponudb\w*|offer\w*|quotation|angebot\w*)/],
  ['receipt', /\b(fiskaln\w+ racun\w*|receipt\w*|quittung)/],
  ['invoice', /\b(faktur\w*|racun\w*|invoice\w*|rechnung\w*)/],
  ['report', /\b(izvestaj\w*|porocil\w*|report\w*|bericht\w*)/],
  ['letter', /\b(dopis\w*|letter\w*|schreiben)/]
];

/** The name says it best; else the title, which stands near the top. */
export function kindOf(name: string, text: string): DocumentKind {
  const spoken = foldLetters(name).replace(/[_.-]+/g, ' ');
  const top = foldLetters(text.slice(0, 600)).replace(/\s+/g, ' ');
  const byName = kindWords.find(([, words]) => words.test(spoken));
  if (byName) return byName[0];
  const titles = kindWords.flatMap(([kind, words]) => {
    const place = top.search(words);
    return place < 0 ? [] : [{ kind, place }];
  });
  return titles.sort((one, other) => one.place - other.place)[0]?.kind ?? 'other';
}

export const dayPattern = String.raw`(\d{1,2})\s?[./]\s?(\d{1,2})\s?[./]\s?(\d{4})|(\d{4})-(\d{2})-(\d{2})`;
const amountForm =
  /(?<![\d.,])\d{1,3}(?:[.\s]\d{3})*,\d{2}(?!\d)|(?<![\d.,])\d{1,3}(?:,\d{3})*\.\d{2}(?!\d)|(?<![\d.,])\d+[.,]\d{2}(?!\d)/g;

export function readDay(text: string) {
  const found = new RegExp(dayPattern).exec(text);
  if (!found) return '';
  const [year, month, date] = found[4] ? [found[4], found[5], found[6]] : [found[3], found[2], found[1]];
  const iso = `${year}-${month!.padStart(2, '0')}-${date!.padStart(2, '0')}`;
  return Number.isNaN(Date.parse(iso)) ? '' : iso;
}

export const readAmount = (text: string) =>
  Number(text.replace(/[.,\s](?=\d{3}(?!\d))/g, '').replace(',', '.'));

/** What stands behind one of the labels, on its line or on the next. */
function behind(lines: string[], label: RegExp, form: RegExp) {
  for (const [index, line] of lines.entries()) {
    const found = label.exec(foldLetters(line));
    if (!found) continue;
    // Folding may shorten a line by a letter or two, so the raw text is taken from the colon on.
    const colon = line.indexOf(':', Math.max(0, found.index - 2));
    const rest = colon >= 0 ? line.slice(colon + 1) : line.slice(found.index + found[0].length);
    const value = form.exec(rest) ?? (rest.trim() ? undefined : form.exec(lines[index + 1] ?? ''));
    if (value) return value[0].trim();
  }
  return '';
}

const anyName = /\p{L}[^\t|;]{2,80}/u;
const dayForm = new RegExp(dayPattern);

const numberLabel = /\b(broj|br\.|stevilka|invoice (no|number)|contract (no|number)|number|nummer|nr\.)/;
const anyNumber = /[\p{L}\d][\p{L}\d/.-]*\d[\p{L}\d/-]*/u;
/** "Račun 2026-118": a title that ends with the number. */
const titleNumber = /^\p{L}+ ((?=\S*\d)[\p{L}\d][\p{L}\d/-]{2,})$/mu;

export function readFacts(name: string, text: string): Facts {
  const lines = text.split(/\r?\n|\f/).slice(0, 2000);
  const plain = foldLetters(text.slice(0, 20_000));
  const dated = (label: RegExp) => readDay(behind(lines, label, dayForm));
  const vendor = behind(
    lines,
    /\b(prodavac|zakupodavac|izdavalac|dobavljac|izdajatelj|prodajalec|seller|vendor|supplier|verkaufer)\b/,
    anyName
  );
  const buyer = behind(
    lines,
    /\b(kupac|zakupac|primalac|narucilac|kupec|buyer|customer|bill to|kunde)\b/,
    anyName
  );
  return {
    doc_type: kindOf(name, text),
    number:
      behind(lines, numberLabel, anyNumber) || (titleNumber.exec(lines.slice(0, 5).join('\n'))?.[1] ?? ''),
    amount: readTotal(lines),
    currency:
      /\b(eur|usd|chf|rsd)\b/.exec(plain)?.[1]?.toUpperCase() ??
      (/€/.test(text) ? 'EUR' : /\bdin/.test(plain) ? 'RSD' : ''),
    doc_date:
      dated(/\b(datum (izdavanja|izdaje|fakture|racuna|zakljucenja)|datum|date|dana)\b/) || readDay(text),
    due_date: dated(
      /\b(rok placanja|datum dospeca|dospece|valuta placanja|rok placila|due date|pay by|fallig)\b/
    ),
    vendor,
    buyer,
    parties: [vendor, buyer].filter(Boolean),
    start_date: dated(/\b(vazi od|pocetak|od dana|valid from|start date)\b/),
    end_date: dated(/\b(vazi do|istice|do dana|valid until|end date)\b/),
    seller_tax_id: behind(lines, /\bpib( prodavca)?\b/, /\d{8,9}/),
    buyer_tax_id: behind(lines, /\bpib kupca\b/, /\d{8,9}/)
  };
}

const totalLabel =
  /\b(za uplatu|za placanje|ukupno|ukupan iznos|vrednost ugovora|za placilo|skupaj|total|amount due|gesamt\w*|zahlbetrag)\b/;

/** The largest amount on the lines that speak of a total. */
function readTotal(lines: string[]) {
  const amounts = lines
    .filter((line) => totalLabel.test(foldLetters(line)))
    .flatMap((line) => line.match(amountForm) ?? [])
    .map(readAmount);
  return amounts.length ? Math.max(...amounts) : null;
}
