import type { DocumentKind } from '#contract/drive-search.ts';
import { sumsIn, usualDecimalMark } from '#documents/reading/amounts.ts';
import { daysIn, hasMonthFirst, readDay } from '#documents/reading/days.ts';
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
  ['invoice', /\b(faktur\w*|racun(a|e|i|u|om|ov|ih|ima)?\b|invoice\w*|rechnung\w*)/],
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

/** `key` is its plain spelling, in which the labels are written here. */
type Line = { text: string; key: string };

/** More than a thick book; the index would grow without anybody finding more. */
export const longestFileText = 2_000_000;

/** Longer papers name their facts before that. */
const longestText = 300_000;
/** A value stands near its label, though a stranger's line can be endless. */
const furthest = 300;

/** What stands behind one of the labels, on its line or on the next. */
function behind(lines: Line[], label: RegExp, read: (text: string) => string | undefined) {
  for (const [index, { text: line, key }] of lines.entries()) {
    const found = label.exec(key);
    if (!found) continue;
    // Folding may shorten a line by a letter or two, so the raw text is taken from the label's colon on.
    const start = Math.max(0, found.index - 2);
    const labelled = /^[^:\d]*:/.exec(line.slice(start, start + furthest));
    const from = labelled ? start + labelled[0].length : found.index + found[0].length;
    const rest = line.slice(from, from + furthest);
    const isHead = !rest.trim() || otherLabel.test(foldLetters(rest));
    const value = isHead ? read(below(lines[index + 1], line.slice(0, from))) : read(rest);
    if (value) return value.trim();
  }
  return '';
}

/** Where labels stand side by side, as above signatures, each has its value below it. */
const below = (next: Line | undefined, before: string) =>
  (next?.text ?? '')
    .split('\t')
    .slice(before.split('\t').length - 1)
    .join('\t')
    .slice(0, furthest);

const reader = (form: RegExp) => (text: string) => form.exec(text)?.[0];
const anyName = reader(/^\s*[\p{Lu}\d"„»][^\t|;]{2,80}/u);

/** Sentences speak of buyers, too: a label stands before a colon, in a cell of its own, or at the end of its line. */
const partyLabel = (words: string) => new RegExp(`\\b(${words})(?= *(:|\\t[^\\t]*$|$))`);
const vendorWords =
  'prodavac|zakupodavac|izdavalac|dobavljac|izdajatelj|prodajalec|seller|vendor|supplier|verkaufer';
const buyerWords = 'kupac|zakupac|primalac|narucilac|kupec|buyer|customer|bill to|kunde';
const vendorLabel = partyLabel(vendorWords);
const buyerLabel = partyLabel(buyerWords);
/** The other party's is no name. */
const otherLabel = new RegExp(`^[\\s|]*(${vendorWords}|${buyerWords})[\\s:]*$`);

const numberLabel = /\b(broj|br\.|stevilka|invoice (no|number)|contract (no|number)|number|nummer|nr\.)/;
const anyNumber = reader(/[\p{L}\d][\p{L}\d/.-]{0,60}\d[\p{L}\d/-]{0,60}/u);
const anyTaxId = reader(/\d{8,9}/);
const titleNumber = /^\p{L}{1,40} ((?=\S{0,60}\d)[\p{L}\d][\p{L}\d/-]{2,60})$/u;

/** "Račun 2026-118": a title that ends with the number. */
function numberInTitle(lines: Line[]) {
  const title = lines.slice(0, 40).find(({ text, key }) => titleNumber.test(text) && namesKind(key));
  return title ? titleNumber.exec(title.text)![1]! : '';
}
const namesKind = (key: string) => kindWords.some(([, words]) => words.test(key));

export function readFacts(name: string, text: string): Facts {
  const lines = text
    .slice(0, longestText)
    .split(/\r?\n|\f/)
    .map((line) => ({ text: line, key: foldLetters(line) }));
  const plain = foldLetters(text.slice(0, 20_000));
  const isMonthFirst = hasMonthFirst(lines.map((line) => line.text));
  const dated = (label: RegExp) => behind(lines, label, (near) => readDay(near, isMonthFirst));
  const total = readTotal(lines);
  const vendor = behind(lines, vendorLabel, anyName);
  const buyer = behind(lines, buyerLabel, anyName);
  return {
    doc_type: kindOf(name, text),
    number: behind(lines, numberLabel, anyNumber) || numberInTitle(lines),
    amount: total?.value ?? null,
    currency:
      total?.currency ??
      /\b(eur|usd|chf|rsd)\b/.exec(plain)?.[1]?.toUpperCase() ??
      (/€/.test(text) ? 'EUR' : /\bdin/.test(plain) ? 'RSD' : ''),
    doc_date:
      dated(
        /\b(datum (izdavanja|izdaje|fakture|racuna|zakljucenja)|datum|(rechnungs|ausstellungs)datum|ausgestellt am|date|dana)\b/
      ) || firstDay(lines, isMonthFirst),
    due_date: dated(
      /\b(rok placanja|datum dospeca|dospece|valuta placanja|rok placila|due date|pay by|fallig)\b/
    ),
    vendor,
    buyer,
    parties: [vendor, buyer].filter(Boolean),
    start_date: dated(
      /\b(vazi od|pocetak|pocinje|od dana|(?<=trajanje\b\D{0,40} )od|valid from|(start|commencement|effective) date|gultig ab|beginn|velja od)\b/
    ),
    end_date: dated(
      /\b(vazi do|istice|do dana|traje do|(?<=trajanje\b.{0,60} )do|valid until|(end|expiry|expiration) date|expires|gultig bis|endet am|velja do|potece)\b/
    ),
    seller_tax_id: behind(lines, /\bpib( prodavca)?\b/, anyTaxId),
    buyer_tax_id: behind(lines, /\bpib kupca\b/, anyTaxId)
  };
}

const totalLabel =
  /\b(za uplatu|za placanje|ukupno|ukupan iznos|vrednost ugovora|za placilo|skupaj|total|amount due|gesamt\w*|zahlbetrag)\b/;

/** The largest amount on the lines that speak of a total. */
function readTotal(lines: Line[]) {
  const decimalMark = usualDecimalMark(lines.map(({ text }) => text).join('\n'));
  const sums = lines
    .filter(({ key }) => totalLabel.test(key))
    .flatMap(({ text }) => [...sumsIn(text, decimalMark)]);
  return sums.sort((one, other) => other.value - one.value)[0];
}

/** Without a label "3.1.12" is hardly a date. */
function firstDay(lines: Line[], isMonthFirst: boolean) {
  for (const { key } of lines) {
    for (const { day, text } of daysIn(key, isMonthFirst)) if (/\d{4}/.test(text)) return day;
  }
  return '';
}
