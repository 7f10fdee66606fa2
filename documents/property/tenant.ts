import { plain } from '../invoices/sheet.ts';
import { isTown } from './nominative.ts';
import type { Paper, PaperWord, Passage } from './paper.ts';
import { behindLabel, spacedText, untilNextLabel, type Behind } from './texts.ts';
import { wording } from './wording.ts';

const tenants = wording(`
  (pod)?zakupac, (pod)?zakupc(a|u|em), najmoprim*, korisnik zakupa, stanar
  tenant, tenants, lessee, renter, sub~tenant
  (unter|haupt)?mieter(in|s)?, mieter/in, (unter)?pachter(in|s)?, bestandnehmer(in)?
  (pod)?najemnik(a|u|om|i)?, (pod)?najemnic(a|o|e)
`);
const landlords = wording(`
  (pod)?zakupodav(ac|ca|cu|cem|ka), najmodav*, izdavalac, landlord, lessor, (unter)?vermieter(in|s)?, verpachter(in|s)?, bestandgeber(in)?, najemodajal(ec|ca|cu|ka|ko|cem)
`);
/** In a sublease the tenant lets, and these rent. */
const subtenants = wording(`
  podzakupac, podzakupc(a|u|em), podstanar, sub~tenant, sub~lessee, untermieter(in|s)?, unterpachter(in|s)?, podnajemnik(a|u|om|i)?, podnajemnic(a|o|e)
`);
type Parties = { tenant: RegExp; landlord: RegExp };
const partiesOf = ({ passages }: Paper): Parties =>
  passages.some(({ key }) => key.search(subtenants) >= 0)
    ? { tenant: subtenants, landlord: new RegExp(`${landlords.source}|${tenants.source}`, 'g') }
    : { tenant: tenants, landlord: landlords };

/** "… (u daljem tekstu: Zakupac)", "… als Mieter" */
const markBefore =
  /(?:[("„“”'»«]\s*|(?:^|\s)[–-]\s*|\b(?:kao|as|als|kot|the|tekstu|dalje|nadalje|nadaljevanju|nastavku|genannt|folgenden|nachfolgend|nachstehend|kurz|kratko|hereinafter|called|kao i|der|die|s statusom)[\s:]+(?:the |der |die |kurz )?["„“”'»«]?\s*)$/;

/** A lease names its tenant in a form, behind the word "tenant", or before it: "X d.o.o. (u daljem tekstu: Zakupac)". */
export function findTenant(paper: Paper): Behind | undefined {
  const parties = partiesOf(paper);
  return inForm(paper, parties) ?? beforeMark(paper, parties) ?? behindWord(paper, parties);
}

/** Both are introduced, as only a lease does it: "Zakupodavac: …", "… as Tenant". */
export const introducesParties = ({ passages }: Paper) =>
  [landlords, tenants].every((party) =>
    passages.some(({ key }) =>
      Array.from(key.matchAll(party)).some(
        ({ index, 0: word }) =>
          markBefore.test(key.slice(0, index)) || (index === 0 && /^ ?:/.test(key.slice(word.length)))
      )
    )
  );

/** "1. Tenant", "Ime i prezime zakupca", "Name des Mieters" */
const introduction =
  /^((\d{1,2}[.)]|[a-z]\)|[ivx]+\.|[•-]) )?((ime i prezime|ime in priimek|ime|naziv|name|firma|podaci o)( of| des| der)? )?(der |die |the )?/;

function inForm(paper: Paper, { tenant }: Parties): Behind | undefined {
  for (const cell of paper.sheet.cells) {
    const key = cell.key.replace(introduction, '');
    const match = key.matchAll(tenant).next().value;
    if (match?.index !== 0) continue;
    const end = cell.key.length - key.length + match[0].length;
    // "Name of tenant" and "Mieter (Name, Anschrift):"
    const label =
      /^( ?\/ ?[a-z]+)*('s|’s)?( (full |legal )?name)?( is| je| ist)?( ?\([^)]*\))?[\s:.–-]*/.exec(
        cell.key.slice(end)
      )![0];
    for (const { words, trust } of behindLabel(paper, cell, end + label.length)) {
      const name = nameIn(untilNextLabel(words), true);
      if (name) return { words: name, trust: /:/.test(label) ? 0.88 : 0.85 * trust };
    }
  }
}

function beforeMark({ passages }: Paper, parties: Parties): Behind | undefined {
  for (const [index, passage] of passages.entries()) {
    for (const match of passage.key.matchAll(parties.tenant)) {
      if (!markBefore.test(passage.key.slice(0, match.index))) continue;
      // "… and the Tenant, Mara Ellison": there the name follows.
      const next = passage.words.find(({ at }) => at > match.index)?.text;
      if (/^,/.test(passage.key.slice(match.index + match[0].length)) && /^\p{Lu}/u.test(next ?? ''))
        continue;
      const before = partyBefore(passage.words, parties, match.index) ?? partyAbove(passages, index, parties);
      const name = before && nameIn(before);
      if (name) return { words: name, trust: 0.85 };
    }
  }
}

/** A party can have lines of its own, the mark below them: its name is the first one. */
function partyAbove(passages: Passage[], index: number, parties: Parties) {
  for (let first = index - 1; first >= Math.max(0, index - 7); first--) {
    const { key, words } = passages[first]!;
    const isJoint = /^\W*(und|and|i|in|ter|zwischen|izmedu|between|med)\W*$/.test(key);
    const isOther = key.search(parties.landlord) >= 0 || /\b(zwischen|izmedu|between|med)\W*$/.test(key);
    if (isJoint || isOther)
      return (
        (isOther && partyBefore(words, parties)) || partyBefore(passages[first + 1]?.words ?? [], parties)
      );
  }
  return partyBefore(passages[index - 1]?.words ?? [], parties);
}

/** The words of the last party before a place: behind the landlord, or behind "between". */
function partyBefore(words: PaperWord[], { landlord }: Parties, until = Infinity) {
  const before = words.filter(({ at }) => at < until);
  const marks = before.findLastIndex(({ text }, index) => {
    const word = plain(text).replace(/[^a-z\d.]/g, '');
    const isCounted = /^\d{1,2}\.$/.test(word) && /^\p{Lu}/u.test(before[index + 1]?.text ?? '');
    return isCounted || (word.search(landlord) === 0 && index < before.length - 1);
  });
  const between = before.findLastIndex(({ text }) =>
    /^(izmedu|between|zwischen|med)$/.test(plain(text).replace(/:$/, ''))
  );
  const party = before.slice(Math.max(marks, between) + 1);
  const first = party.findIndex(({ text }) => /^\p{Lu}/u.test(text) && !isMark(text));
  return first >= 0 ? party.slice(first) : undefined;
}

const isMark = (text: string) => plain(text).search(landlords) >= 0 || plain(text).search(tenants) >= 0;

function behindWord({ passages }: Paper, { tenant }: Parties): Behind | undefined {
  for (const { words } of passages) {
    for (const [index, { text }] of words.entries()) {
      const word = plain(text);
      if (word.search(tenant) !== 0 || !/^\p{L}+,?$/u.test(text)) continue;
      const name = nameIn(words.slice(index + 1));
      // "Zakupac Zakupodavcu" names nobody, and at the end of a paper they only sign.
      if (name && name.length > 1 && !isMark(name[0]!.text)) return { words: name, trust: 0.75 };
    }
  }
}

const legalForm =
  /^(d\.?o\.?o\.?|a\.?d\.?o?\.?|d\.?d\.?|d\.?n\.?o\.?|k\.?d\.?|o\.?d\.?|s\.?p\.?|e\.?u\.?|pr|str|szr|szt?r|gmbh|mbh|ag|kg|og|ohg|gbr|ug|ltd|limited|llc|llp|inc|plc|corp|co|s\.?r\.?l|&)\.?[,;]?$/;
const smallWord = /^(i|and|und|in|von|van|de|der|di|du|la|za|for|of|&|o\.|d\.)$/;
const title =
  /^(gospodin|gospoda|gdin|gda|g|ga|gdc|gospod|gospa|herr|herrn|frau|firma|mr|mrs|ms|dr|mag|dipl|ing|messrs|drustvo|preduzece|podjetje|privredno)\.?$/;
const detail =
  /^(jmbg|pib|mb|mat|oib|emso|id|uid|fn|tel|adresa|address|adresse|anschrift|naslov|geb|rod|ul|reg|name|ime|naziv|prezime|priimek)\b/;

/** With these begin headings and the empty lines of a form, but no names. */
const formWords = wording(`
  predmet*, rok*, trajanj*, clan*, datum*, dana, potpis*, mesto, sediste, adresa, ugovorn*, obavez*, prava, duznost*, odgovornost*, zakupnin*, depozit*, maticn*, zastupnik*, zakonsk*, uslov*, opst*, placa*, saglas*, prima, daje, moze, duzan, izjavljuj*, koji, koja, stan, lokal*, prostor*, nepokretnost*, od, do, u, na
  agree*, shall, will, must, may, covenant*, obligation*, right*, dut(y|ies), signature*, signed, date*, address*, property, premises, term*, rent*, deposit*, details, information, contact*, phone, witness*, has, have, is, pays, and
  verpflicht*, recht*, pflicht*, unterschrift*, datum, anschrift, adresse, mietgegenstand*, mietobjekt*, mietdauer, mietzins*, kaution*, angaben, kontakt*, geburtsdatum, hat, ist, zahlt, erklart*, wohnung*, vertrag*
  obveznost*, pravic*, podpis*, naslov*, najemnin*, varscin*, trajanj*, podatk*, se, je
`);

/** How many words from here on are a company's form: "d.o.o." is one, "d. o. o." three. */
const formLength = (words: PaperWord[]) =>
  [1, 2, 3].find((count) =>
    legalForm.test(
      plain(
        words
          .slice(0, count)
          .map(({ text }) => text)
          .join('')
      )
    )
  ) ?? 0;

/** The name with which a party's description begins; its seat, its numbers and who represents it follow. */
export function nameIn(words: PaperWord[], isInForm = false): PaperWord[] | undefined {
  // "Korisnik: Galerija Most (zakupac)"
  let at = words.slice(0, 3).findLastIndex(({ text }) => /\p{L}:$/u.test(text)) + 1;
  while (
    words[at] &&
    (!/[\p{L}\d_]/u.test(words[at]!.text) || title.test(plain(words[at]!.text).replace(/[.,:]/g, '')))
  )
    at++;
  const name: PaperWord[] = [];
  while (words[at] && name.length < 10) {
    const { text } = words[at]!;
    const form = name.length ? formLength(words.slice(at)) : 0;
    if (form) {
      name.push(...words.slice(at, at + form));
      at += form;
      if (/[,;)]$/.test(name.at(-1)!.text)) break;
      continue;
    }
    const isName = /^["„“»]?[\p{Lu}\d]/u.test(text) && !detail.test(plain(text));
    const isSmall =
      name.length > 0 &&
      (smallWord.test(plain(text)) ||
        isBeforeForm(words.slice(at)) ||
        (isInForm && isInside(text, words[at + 1])));
    if ((!isName && !isSmall) || /^[(_.]/.test(text)) break;
    name.push(words[at]!);
    at++;
    // "Ellison. The property …"
    if (/[,;)]$|\p{Ll}{3}\.$/u.test(text) && !formLength(words.slice(at))) break;
  }
  while (name.length && smallWord.test(plain(name.at(-1)!.text))) name.pop();
  const text = spacedText(name).replace(/[^\p{L}\d.]+$/u, '');
  const letters = text.match(/\p{L}/gu)?.length ?? 0;
  const isOther = letters < 4 || !/\p{L}{2}/u.test(name[0]!.text) || isMark(name[0]!.text) || isTown(text);
  return isOther || plain(text).search(formWords) === 0 ? undefined : name;
}

/** "Glasbena šola Sonček" and "Trag design, Novi Sad", but not "Jovan Stamenić iz Kraljeva" */
const isInside = (text: string, next: PaperWord | undefined) =>
  /^\p{Ll}{4,},?$/u.test(text) &&
  (next === undefined || text.endsWith(',') || /^["„“»]?\p{Lu}\p{Ll}/u.test(next.text)) &&
  !/^(from|roden\S*|geboren\S*|wohnhaft|kojeg?a?|koju|kojem|zastup\S*|dalje|prebiv\S*|adres\S*|ulic\S*|sediste|stanujoc\S*|rojen\S*|lokal\S*|stan|vertreten)$/.test(
    plain(text).replace(',', '')
  );

/** "Vektor inženjering d.o.o.": before its form, all belongs to a company's name. */
function isBeforeForm(words: PaperWord[]) {
  const end = words.slice(0, 4).findIndex(({ text }) => /[,;(]/.test(text));
  return words.slice(1, end < 0 ? 4 : end + 1).some((_word, at) => formLength(words.slice(at + 1)) > 0);
}
