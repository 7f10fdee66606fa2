import { countryCodeOf } from '#domain/countries.ts';
import { columnWords } from './columns.ts';
import { dayLabels } from './days.ts';
import { numberLabels, namesKind } from './title.ts';
import {
  linesBelow,
  overlap,
  plain,
  readingAt,
  restOf,
  rightOf,
  type Cell,
  type Place,
  type Reading,
  type Sheet
} from './sheet.ts';

/** The company that got the document, where that is known: it is never the one that wrote it. */
export type Recipient = { name: string; taxId: string };
export type Parties = { supplier?: Reading<string>; buyer?: Reading<string> };

const sellerLabel =
  /^((prodavac|prodajalec|izdavalac|izdajatelj|dobavljac|dobavitelj|seller|supplier|vendor|from|invoice from|verkaufer|lieferant|rechnungsersteller|dodavatel|fornitore|cedente|vendeur|fournisseur|elado|sprzedawca|exporter|shipper)\b( \/ \w+)?\s?(:|$)|sold by\b)[\s:]*/;
const buyerLabel =
  /^((kupac|kupec|komitent|narocnik|primalac|prejemnik|narucilac|buyer|customer|client|kaufer\S*|rechnungsempfanger|leistungsempfanger|kunde|odberatel|destinatario|cliente|spett\.?(le)?|acheteur|vevo|klant|nabywca|odberatel|kupuvac|consignee|sold to|messrs|invoice to|to|for)\b( \/ \w+)?\s?(:|$)|bill(ed)? ?to( address)?\b|billing address\b|invoice (for|to)\b|rechnung an\b|factur\w+ a\b)[\s:]*/;
const otherLabel =
  /^(ship\w*|delivery|liefer(adresse|anschrift|schein)|maticni|mesto|place|payment|details|(your|ihre?) (order|customer|kunden\w*|nummer|bestell\w*)|order|po number|account|anschrift|(amount|balance|total) due|condizioni|osnovni)\b/;
const isLabel = (key: string) =>
  [...numberLabels, ...dayLabels, sellerLabel, buyerLabel].some((label) => {
    const match = label.exec(key);
    return match?.index === 0 && match[0].length >= key.length;
  }) ||
  otherLabel.test(key) ||
  Object.values(columnWords).some((words) => words.exec(key)?.[0] === key.replace(/\W+$/, '')) ||
  Object.values(columnWords).filter((words) => words.test(key)).length > 2;

const legalForm =
  /\b(d\.? ?o\.? ?o|[ad]\.d|s\.p|s\.r\.o|a\.s|[Gg][Mm][Bb][Hh]|e\.K|[Ll][Tt][Dd]|[Ll]imited|LLC|[Ii]nc|[Cc]orp|B\.?V|S\.?A|S\.?L|A\.S|[eE]\.V|DOOEL|S\.?[Rr]\.?[Ll]|SARL|PLC|AG|KG|OHG|UG|SE|AD|DD|DOO|D\.O\.O|PR|SZTR|[Pp]reduzetnik|Co|[Kk]ft|[Bb]t|[Zz]rt|[Ss]p\. z o\.o|[Oo]y|AB|ApS|A\/S)\b|(^| )(д\.? ?о\.? ?о|ДОО|АД|ПР)(?![а-џ])/;
const noName =
  /\d{4}|@|www|http|:|\b(nummer|number)\b|^(tel|fax|fon|phone|iban|bic|herrn?|frau|firma|page|seite|strana|name|adress?e|company|address|betreff|original|vat|pib)\b|^\W*$/;
const street = /\s(\d{1,4}( ?[a-z])?|bb)$/;

/** The name in a cell; nothing where it holds an address, a label or a sentence. */
function readName({ text, key }: Cell): string | undefined {
  if (text.length > 150 || isLabel(key)) return;
  const name = text
    .replace(/^(attn|att|z\. ?hd\.?|n\/r)[.:\s]+/i, '')
    .split(/\s?[•●·|]\s?|\s[–-]\s|[,;](?=.*\d)/)[0]!
    .replace(/\s\S*(stra(ß|ss)e|str\.|weg|platz|ulica|street|road) \d.*$/i, '')
    .replace(/^[\s:]+|[\s,;:]+$/g, '');
  const spelled = plain(name);
  const isName =
    name.length > 2 &&
    name.length < 80 &&
    (/\p{L}{2}/u.test(name) || legalForm.test(name)) &&
    !noName.test(spelled) &&
    !countryCodeOf(name) &&
    (legalForm.test(name) || !street.test(spelled));
  return isName ? name : undefined;
}

const readingOf = (cell: Cell, confidence: number) => readingAt(cell, readName(cell)!, confidence);

export function findParties(sheet: Sheet, recipient?: Recipient): Parties {
  const known = recipient && findRecipient(sheet, recipient);
  const others = known ? withoutCells(sheet, known.cells) : sheet;

  const sender = findSenderLine(others);
  const buyer = known?.buyer ?? findByLabel(sheet, buyerLabel) ?? findAddressee(sheet, sender);
  const isOther = (party: Reading<string> | undefined, one: Reading<string> | undefined) =>
    party !== undefined && !isSameName(party.value, one?.value);
  // Two labels beside each other can lead to the one name below them.
  const named = [
    findByLabel(others, sellerLabel),
    sender && readName(sender) ? readingOf(sender, 0.85) : undefined
  ];
  const supplier = named.find((party) => isOther(party, buyer)) ?? findIssuer(others, buyer);
  const company = buyer ?? findByLabel(sheet, /^firma\s?:\s*/);
  return { supplier, buyer: isOther(company, supplier) ? company : findAddress(sheet, supplier) };
}

/** Legal forms, quotes and blanks are written in many ways. */
const nameCore = (name: string) =>
  plain(name)
    .replace(/\b(d\.? ?o\.? ?o|a\.? ?d|gmbh|ltd|llc|s\.? ?p)\b\.?/g, '')
    .replace(/[^a-z0-9]/g, '');

/** Nobody sells to himself: one name in both places is that of one of them. */
export const isSameName = (name: string, other: string | undefined) =>
  other !== undefined && nameCore(name) === nameCore(other);

/** Whether the paper has this name for itself, or the beginning of it where it goes on in the next line. */
export function isNamedOn({ cells }: Sheet, name: string) {
  const core = nameCore(name);
  const parts = cells.flatMap(({ text }) =>
    text.split(/:\s|\s?[•●·|]\s?|\s[–-]\s|[,;](?=.*\d)/).map(nameCore)
  );
  return parts.some((part) => part === core || (part.length >= shortestCore * 2 && core.startsWith(part)));
}

const shortestCore = 4;

/** Registers know longer names than people write: "Sava Oprema d.o.o. za trgovinu Beograd". */
function namesRecipient(text: string, { name }: Recipient) {
  const [core, written] = [nameCore(name), nameCore(text)];
  if (Math.min(core.length, written.length) < shortestCore || text.length >= 150) return false;
  return written.includes(core) || (legalForm.test(text) && core.startsWith(written));
}

/** Whether a party of an e-invoice is the company that got it. */
export const isRecipient = (
  recipient: Recipient,
  name: Reading<string> | undefined,
  taxId: Reading<string> | undefined
) =>
  Boolean(taxId && taxId.value.replace(/^RS/, '') === recipient.taxId) ||
  Boolean(name && namesRecipient(name.value, recipient));

/** Wherever the recipient's own name stands, it names the buyer. */
function findRecipient(sheet: Sheet, recipient: Recipient) {
  const cells = sheet.cells.filter((cell) => namesRecipient(cell.text, recipient));
  const [first] = cells;
  return first && { buyer: readingAt(first, recipient.name, 0.97), cells };
}

function withoutCells({ lines }: Sheet, left: Cell[]): Sheet {
  const remaining = lines.map((line) => ({
    ...line,
    cells: line.cells.filter((cell) => !left.includes(cell))
  }));
  const filled = remaining.map((line, index) =>
    line.cells.length > 0 ? line : { ...lines[index]!, isTop: false }
  );
  return { lines: filled, cells: remaining.flatMap(({ cells }) => cells) };
}

function findByLabel(sheet: Sheet, label: RegExp) {
  for (const cell of sheet.cells) {
    const match = label.exec(cell.key);
    const place = match && (findNamed(sheet, cell) ?? findUnder(sheet, cell, match[0].length));
    if (!place) continue;
    const name = readName(place);
    return readingAt(place, name ?? place.text, name ? 0.93 : 0.5);
  }
}

const isRole = ({ key }: Cell) =>
  [sellerLabel, buyerLabel].some((label) => label.exec(key)?.[0] === key) && !key.endsWith(':');

/** A party stands behind its label, else in the block below it, else to the right. */
function findUnder(sheet: Sheet, label: Cell, end: number): Cell | undefined {
  const rest = restOf(label, end);
  if (rest && readName(rest)) return rest;
  let role: Cell | undefined;
  for (const { cells } of linesBelow(sheet, label, 5, 7)) {
    const place = cells.find((cell) => Math.abs(cell.x - label.x) < label.h * 2 || overlap(cell, label) > 0);
    if (place && readName(place)) return place;
    // "Customer" above an address, and no name between them, is all that the paper calls him.
    if (role) return role;
    if (place && isRole(place)) role = place;
  }
  const right = rightOf(sheet, label);
  return right && readName(right) ? right : undefined;
}

/** Below a heading, a line of its own can say "Name:". */
function findNamed(sheet: Sheet, head: Cell): Cell | undefined {
  for (const { cells } of linesBelow(sheet, head, 5, Infinity)) {
    for (const cell of cells) {
      const match = /^(name|naziv( firme)?|firma|ime)\b[\s:]*/.exec(cell.key);
      if (!match || Math.abs(cell.x - head.x) > 60) continue;
      const place = restOf(cell, match[0].length) ?? rightOf(sheet, cell);
      if (place && readName(place)) return place;
    }
  }
}

/** On letters the addressee stands in the window, under the sender's small line. */
function findSenderLine({ cells, lines }: Sheet) {
  const parts = /^(.+?)(\s[-–]\s|\s?[•●·|,]\s?).+\b\d{4,5} \p{L}{3}|^.+[•●·|].*\d.*[•●·|]/u;
  return cells.find(
    ({ text, page, line }) =>
      page === 1 && lines[line]!.isTop && text.length < 150 && parts.test(text) && /\D[•●·|–-]\D/.test(text)
  );
}

function findAddressee(sheet: Sheet, sender: Cell | undefined) {
  if (!sender) return;
  for (const { cells } of linesBelow(sheet, sender, 5, Infinity)) {
    const place = cells.find((cell) => overlap(sender, cell) > 0 && readName(cell));
    if (place) return readingOf(place, 0.8);
  }
}

const postCode = /^([a-z]{1,2}-)?\d{4,6} [a-z]|\b[a-z]{2},? \d{5}\b/;

/** Without a label, the buyer is the first address that isn't the supplier's. */
function findAddress(sheet: Sheet, supplier: Reading<string> | undefined) {
  for (const cell of sheet.cells) {
    const name = cell.page === 1 && sheet.lines[cell.line]!.isTop && readName(cell);
    if (!name || namesKind(cell.key)) continue;
    if (supplier && isPartOf(name, supplier.value)) continue;
    const block = linesBelow(sheet, cell, 4, 7).flatMap(({ cells }) =>
      cells.filter((other) => Math.abs(other.x - cell.x) < cell.h)
    );
    const hasAddress = block.length > 1 && block.some(({ key }) => postCode.test(key));
    if (legalForm.test(name) || hasAddress) return readingAt(cell, name, 0.6);
  }
}

/** "STAHLBAU" of a logo belongs to "Karawanken Stahlbau GmbH". */
const isPartOf = (name: string, whole: string) =>
  plain(name).includes(plain(whole).slice(0, 12)) || plain(whole).includes(plain(name));

/** The supplier by what speaks for a name: its legal form, its web address, its place, and how often it stands there. */
function findIssuer(sheet: Sheet, buyer: Reading<string> | undefined) {
  const text = sheet.cells.map(({ key }) => key).join(' ');
  const hosts = [...text.matchAll(/(?:@|www\.)([a-z0-9-]{4,})\.|([a-z0-9.-]{4,})@/g)].map(([, host, box]) =>
    (host ?? box)!.replace(/[.-]/g, '')
  );
  const candidates = sheet.cells.flatMap((cell) => {
    const name = readName(cell);
    const key = name && plain(name);
    if (!key || isSameName(name, buyer?.value) || namesKind(key)) return [];
    const letters = key.replace(/[^a-z0-9]/g, '');
    const isHost = hosts.some(
      (host) => letters.startsWith(host.slice(0, 6)) || (letters.length > 3 && host.includes(letters))
    );
    const score =
      (legalForm.test(name) ? 3 : 0) +
      (isHost ? 3 : 0) +
      (cell.page === 1 && sheet.lines[cell.line]!.isTop ? 1.5 - cell.line / 20 : 0) +
      Math.min(2, text.split(key).length - 2) / 2 -
      (cell.words.length > 7 ? 3 : 0);
    return [{ score, name, cell }];
  });
  const [best] = candidates.sort((one, other) => other.score - one.score);
  if (!best) return;
  const above = startAbove(sheet, best.cell);
  const name = above ? `${above} ${best.name}` : best.name;
  // Where the buyer is certain, there is less to be mistaken for.
  const start = (buyer?.confidence ?? 0) > 0.9 ? 0.45 : 0.35;
  return readingAt(best.cell, name, Math.min(0.85, start + best.score / 12));
}

/** In a narrow column the legal form slips to the next line. */
function startAbove({ lines }: Sheet, cell: Cell) {
  const above = lines[cell.line - 1]?.cells.find(
    ({ x, h }) => Math.abs(x - cell.x) < 2 && Math.abs(h - cell.h) < 0.5
  );
  const isBroken =
    above && !above.text.endsWith(':') && cell.words.length < 3 && cell.y - above.y < cell.h * 1.6;
  return isBroken ? readName(above) : undefined;
}

const taxIdLabel =
  /\b(pib|oib|vat|ust\.?-?\s?id\w*|uid|id za ddv|davcna (stevilka|st)|ddv|steuernummer|tva|btw|dic|p\.? ?iva|partita iva|adoszam|jib|gst registration|tax id)\b[^\d]{0,25}?(?=[a-z]{0,2} ?\d)/;
/** How many digits follow the country in a VAT number. */
const vatDigits = 'BE10 BG9 CZ8 DE9 DK8 EE9 EL9 FI8 GB9 HR11 HU8 IT11 LU8 PL10 PT9 RO8 RS9 SE12 SI8 SK10'
  .replace(/(\w\w)(\d+)/g, '$1(?: ?\\d){$2}')
  .replace(/ (?=[A-Z])/g, '|');
const vatId = new RegExp(
  `\\b(ATU ?\\d{8}|NL ?\\d{9}B\\d\\d|FR ?\\w\\w(?: ?\\d{3}){3}|IE ?\\d\\w{6,8}|${vatDigits})(?! ?\\d)`
);

export function findTaxIds(sheet: Sheet, { supplier, buyer }: Parties, recipient?: Recipient) {
  const ids = { supplier: [] as Reading<string>[], buyer: [] as Reading<string>[] };
  for (const cell of sheet.cells) {
    if (/\biban\b/.test(cell.key)) continue;
    const reading = readTaxId(sheet, cell);
    if (!reading) continue;
    const isBuyers = recipient ? isRecipient(recipient, undefined, reading) : isNearer(cell, buyer, supplier);
    ids[isBuyers ? 'buyer' : 'supplier'].push(reading);
  }
  // The supplier's details can stand apart from his name, beside the buyer's.
  if (ids.supplier.length === 0 && ids.buyer.length > 1) {
    const aside = ({ place }: Reading<string>) => Math.abs(place!.x - (buyer?.place?.x ?? 0));
    ids.buyer.sort((one, other) => aside(one) - aside(other));
    ids.supplier = ids.buyer.splice(1);
  }
  const surest = (list: Reading<string>[]) =>
    list.toSorted((one, other) => other.confidence - one.confidence)[0];
  return { supplierTaxId: surest(ids.supplier), buyerTaxId: surest(ids.buyer) };
}

function readTaxId(sheet: Sheet, cell: Cell) {
  const vat = vatId.exec(cell.text)?.[1]!.replace(/ /g, '');
  const label = taxIdLabel.exec(cell.key);
  const isLabelAlone = /\b(pib|oib|vat|ust\.?-?\s?id\S*|ddv)\b\W*$/.test(cell.key);
  const behind = label
    ? cell.key.slice(label.index + label[0].length)
    : isLabelAlone && rightOf(sheet, cell)?.key;
  const digits = /^[a-z]{0,2} ?[\da-z]{8,15}/.exec(behind || '')?.[0];
  const value = vat ?? digits?.replace(/ /g, '').toUpperCase();
  if (!value || !/\d{5}/.test(value)) return;
  return readingAt(cell, value, vat ? 0.95 : 0.6);
}

/** Whose block a cell belongs to: the name stands above it, in the same column. */
function isNearer(cell: Cell, buyer: Reading<string> | undefined, supplier: Reading<string> | undefined) {
  const distance = (place: Place | undefined) => {
    if (!place || place.page !== cell.page) return Infinity;
    const down = cell.y - place.y;
    if (down < -place.h || down > 90) return Infinity;
    return Math.abs(down) + Math.max(0, -overlap(cell, place)) * 2;
  };
  return distance(buyer?.place) < distance(supplier?.place);
}
