/*
 * Finds the dates of a paper and says what each one means: a start, an end, an issue, or something
 * of no concern here. The order of day and month is settled first for the whole paper; then
 * findFacts gets the dates of each passage together with a callback that recognises two joined
 * dates as a period. Phrases around a date and bare words before it are judged by the functions
 * bundled in `dateSpeech`. Each judgement carries a trust up to 1, and 'other' with trust 1 rules
 * a date out. The patterns are written in lower case without diacritics, so they fit normalised
 * keys and not the raw text.
 */
import { daysIn, hasMonthFirst } from '../reading/days.ts';
import { findFacts, type Around, type Fact, type Found, type Speech, type Told } from './facts.ts';
import { dateLabels, labelAfter, labelBefore } from './labels.ts';
import { leftOf, sentenceAt, type Paper, type Passage } from './paper.ts';
import { hasWord, wording } from './wording.ts';

export function findDates(paper: Paper): Fact<string>[] {
  const texts = paper.sheet.cells.map(({ text }) => text);
  // One answer holds for the whole paper; a printed hint such as "MM/DD/YYYY" in any cell is
  // enough.
  const isMonthFirst = hasMonthFirst(texts) || texts.some((text) => /\bMM[./-]DD\b/i.test(text));
  const isDoubtful = !isMonthFirst && mayHaveMonthFirst(texts);
  const facts = findFacts(paper, dateSpeech, (passage) => {
    // Positions count in `passage.key`, with `to` just past the date; tellPeriod cuts the same
    // string by them.
    const found = Array.from(daysIn(passage.key, isMonthFirst), ({ day, index, text }) => ({
      value: day,
      from: index,
      to: index + text.length
    }));
    // The callback keeps the whole list of the passage, since a period shows only beside the
    // neighbouring date.
    return { found, told: (index) => tellPeriod(paper, passage, found, index) };
  });
  if (!isDoubtful) return facts;
  // Only dates written with a slash are open to both readings. A trust of 0.97 sinks to 0.85, one
  // of 0.6 stays; the facts are copied, not changed.
  return facts.map((fact) =>
    fact.words.some(({ text }) => text.includes('/')) ? { ...fact, trust: Math.min(0.85, fact.trust) } : fact
  );
}

/** "03/04/2026" in English is another day in London and in New York, unless a day above 12 tells. */
const mayHaveMonthFirst = (texts: string[]) =>
  texts.some((text) => /\b(the|of|from|until|starts?|ends?|date)\b/i.test(text)) &&
  !texts.some((text) => /\b(1[3-9]|2\d|3[01])\/\d{1,2}\/\d{2}|\bDD\/MM\b/i.test(text));

/** They make a date that of another paper, wherever they stand before it in its sentence. */
const foreignDates = wording(`
  (prethodn*|ranij*|dosadasnj*|stara|prosl*) (polis*|ugovor*|sertifik*|energetsk*|kontrol*|pregled*|ispitivanj*), licenc*, ovlascenj*, akreditacij*, garan[ct]*, ponud*, zakon*, sluzben* (list|glasnik)*, sl (list|glasnik), pravilnik*, uredb*, upisan*, registrovan*, hipotek*, na osnovu, gradevinsk* dozvol* (broj|br), po zahtevu, umanjenj*, (lokacijsk*|urbanistick*|tehnick*|vodn*) uslov*, saglasnost*, informacij* o lokaciji, (izrad*|datum|od)( [a-z]+)? (elaborat*|izvestaj*|izvjestaj*|studij*), (izvestaj*|izvjestaj*|elaborat*) (je )?(izraden*|sacinjen*|sastavljen*), upis(a|u|an)*, osnovan*, etaloniran*, bazdaren*, kalibr*, projekt*, zamenjuje, istekl*, obraz(ac|c)*, verzij*, uslov* (za )?osiguranj*, nadomesc*
  (previous|prior|former|earlier|last|replaced|superseded|expired) (policy|lease|certificate|inspection|agreement|contract|test|term), replac(es|ing), licen[cs]e*, warrant*, guarantee*, offer*, quot*, (housing|rent|fire|insurance|building) act, act of, regulation*, registered (on|under|in), accredit*, mortgage*, pursuant to, report(ed)? (date|dated), date of (the |this )?report, (enrolled|member|established|incorporated|calibrated)( since| in| on)?, accredited, (has |have )?expired, form (no|number), edition, version
  (vorherig|bisherig|vorig|alt|fruher)[a-z]* [a-z]*(polic|polizz|vertrag|ausweis|schein|prufung)[a-z]*, ersetzt, lizenz*, befugnis*, gewahrleistung*, garantie*, angebot*, [a-z]*gesetz*, bgbl, [a-z]*verordnung, [a-z]*ordnung vom, eingetragen*, zulassung*, gemass, letzte prufung, [a-z]*bericht~(datum|vom|erstellt), datum des [a-z]*berichts, akkreditier*, befugt, kalibriert*, gegrundet, abgelaufen*, (mit|laut|durch|zum|von|aus) (dem |den )?[a-z]*bescheid(en?)?, plan(en|e) vom, planen
  (prejsnj*|dosedanj*) (polic*|pogodb*|izkaznic*|pregled*), pooblastil*, jamstv*, garancij*, ponudb*, uradni list, ur l, pravilnik*, vpis*, na podlagi, datum (porocil*|elaborat*), (porocil*|elaborat*) (z dne|izdelan*), akreditacij*, ustanovljen*, potekl*
`);

/** A period follows, as in "Trajanje osiguranja: 1.4.2025 - 1.4.2026". */
const periodLabels = wording(`
  trajanj*, traje, na (rok|period|vreme), period*, vazenj*, vaznost, vazi, zakup* se, odreden* vrem*, osigurav*, pokric*, doba
  for a (term|period), (policy|insurance|coverage|lease|tenancy|rental|validity|cover)? ?(period|term|duration)( of (insurance|the lease|lease|cover|validity|tenancy))?, valid*, cover*, lasts, tenancy, in force, lease
  [a-z]*(laufzeit|dauer|zeitraum|mietzeit|bestandzeit|versicherungszeit), gultig*, befristet*, versicherungsschutz*, mietverhaltnis*, lauft
  trajanje, traja, obdobj*, veljavnost*, velja, cas trajanja, zavarovaln* dob*, dolocen cas, sklenjen* za
`);

/** "… do 14. 11. 2030": the end, where the sentence speaks of a period. */
const untilWord =
  /\b(?:do|until|till|to|bis|zakljucno sa)(?: (?:dana|dne|zum|einschliesslich|vkljucno|zakljucno|and including))*\W*$/;
/** "Die Wohnung wird ab dem 1. 2. 2026 vermietet" */
const letFrom = /\b(?:ab|od|from|as of)(?: (?:dem|dana|dne))?\W*$/;
/**
 * Tested on the text after the date, so punctuation and "godine" may come first, but no other
 * word: the verb has to follow directly.
 */
const isLet =
  /^[^a-z]*(?:godine[^a-z]*)?(?:vermietet|gemietet|verpachtet|uberlassen|izdaje|daje se|u zakup|is (?:let|leased|rented)|let\b|leased|rented|oddaj\S*|v najem)/;
/** "Bis zum 31. 1. 2032 verlängert" */
const prolongedUntil = /\b(?:bis(?: zum)?|until|to|do|na)(?: (?:dana|dne|einschliesslich|vkljucno))?\W*$/;
const prolonged = /^[^a-z]*(?:godine[^a-z]*)?(?:verlangert|produz\S*|extended|prolonged|podaljsa\S*)/;

/**
 * The order of the checks decides. Without a result the date is left to the other ways of judging
 * it.
 */
function byPhrase({ sentence, own, after }: Around): Told | undefined {
  // Comes first, so that "previous policy extended until …" doesn't pass for the end of this
  // paper.
  if (hasWord(foreignDates, sentence)) return { meaning: 'other', trust: 1 };
  if (prolongedUntil.test(sentence) && prolonged.test(after)) return { meaning: 'end', trust: 0.93 };
  if (letFrom.test(own) && isLet.test(after)) return { meaning: 'start', trust: 0.88 };
  const label = labelBefore(dateLabels, own);
  // The period may be named earlier in the sentence than `own` reaches, so the longer of the two
  // is searched.
  const isUntil = untilWord.test(own) && hasWord(periodLabels, own.length < sentence.length ? sentence : own);
  // A label close before the date knows better than a mere "until", and one that means something
  // else rules the end out.
  if (!isUntil || label?.meaning === 'other' || (label && label.between < 3)) return;
  return labelAfter(dateLabels, after)?.meaning === 'other' ? undefined : { meaning: 'end', trust: 0.88 };
}

/** "Datum:", "Novi Sad, dana", "Graz, am" */
const aloneIssued =
  /^\W*((datum|date|dana|dated|dne|am|den|on)(( i|,| ?\/| and| und| in) (uhrzeit|vreme|time|ura|ort|mesto|place|kraj))?[\s:.]*|[a-z .-]{2,30}, ?(dana|dne|am|den|on|the)?[\s:]*|(v|u) [a-z .-]{3,24},? ?(dana|dne)?[\s:]*)$/;
/** "Broj 351-118/2016 od 13. 5. 2016." at the head of a decision. */
const ofNumber =
  /^(broj|br|stevilka|st|zahl|number|nr|no)[\s.:]*\S*\d\S* (od|vom|z dne|dated|of)( dana)?\W*$/;
/**
 * Only the words for a start are in the capturing group; byBareWord takes a match without it for
 * an end. A new start word has to go inside the group.
 */
const boundary =
  /^(?:(od|from|von|vom|ab|start|pocetak)|do|to|bis|until|till|end|kraj|prestanak|zavrsetak)[\s:]*$/;

function byBareWord(text: string): Told | undefined {
  // Goes before `boundary`: "datum:" gives 'issued' with 0.9, while "od:" falls through to 'start'
  // and "do:" to 'end', both with 0.86.
  if (aloneIssued.test(text)) return { meaning: 'issued', trust: 0.9, isWhole: true };
  if (ofNumber.test(text)) return { meaning: 'issued', trust: 0.88 };
  const found = boundary.exec(text.trim());
  return found ? { meaning: found[1] ? 'start' : 'end', trust: 0.86 } : undefined;
}

/**
 * `(?!)` can't match anywhere, so no part of a text counts as an aside for dates.
 */
const dateSpeech: Speech = {
  labels: dateLabels,
  asides: /(?!)/g,
  byPhrase,
  byBareWord,
  isMoney: false,
  changes: 'end'
};

/**
 * Optional as a whole, and so is its unit: ", u 12 h", "at 12:00 noon" and a bare "24" all pass.
 */
const clock = String.raw`(?:,? ?(?:u|at|um|ob)? ?\d{1,2}([:.]\d\d)? ?(?:h|sat[ai]?|cas(?:a|ova)?|uhr|ure|ur|am|pm|noon)?\.?)?`;
/**
 * Anchored at both ends, so a foreign word between the dates breaks the pair: " do " fits, "
 * placeno do " doesn't.
 */
const untilJoint = new RegExp(
  String.raw`^[^a-z\d]*(?:godine|god|g)?\W*${clock}\W*(?:\([^)]*\)\W*)?(?:i (?:traje|vazi) |and (?:ends|ending|expires) |und endet |in traja )?(?:do|to|until|till|through|bis|-|–|—|and)?${clock}(?: (?:dana|dne|zum|einschliesslich|vkljucno|zakljucno|and including|sa|on|am))*\W*$`
);
/** "U periodu od 1. 6. do 30. 6.": only what the sentence speaks of says whose period it is. */
const isOfAnything = (text: string) =>
  /\b(u periodu|(for|in|during) the period|im zeitraum|v obdobju)\b/.test(text) &&
  !/zakup|osigur|vaz|traj|lease|tenan|let|insur|cover|valid|miet|versicher|gultig|najem|zavarov|velj/.test(
    text
  );

/** A period in which no rent is paid, or works are done, is none of the lease. */
export const otherMatters = wording(`
  ne placa, ne placaju, bez (placanja )?(zakupnine|kirije), oslobod*, (u|s)manj*, sniz*, popust*, radov*, renovir*, rekonstru*, odsut*
  rent~free, no rent, rent holiday, reduc*, discount*, waive*, works, refurbish*, closed, absen*
  mietfrei*, (zins|kosten)frei*, ermassig*, reduzier*, herabgesetzt*, [a-z]*arbeiten, [a-z]*sanierung*
  brez (placila )?najemnine, oproscen*, zniz*, zmanjs*, obnov*, dela
`);
/** "… is changed from 31 December 2027 to 31 December 2029" */
const changedFrom =
  /\b(?:changed|amended|moved|postponed|extended|prolonged|promen\S*|menja|produz\S*|pomer\S*|geandert|verlangert|verschoben|verlegt|spremen\S*|podaljsa\S*|prestav\S*)(?: [a-z]+){0,2} (?:from|od|sa|von|vom|z|iz)(?: (?:dana|dne|dem))?\W*$/;
const fromWord = /\b(od|from|von|vom|ab|between|izmedu|pocev od)(?: (?:dana|dne|dem))?\W*$/;

/** "Od 1.4.2025. do 1.4.2026.": two dates with nothing but bare words between them are a period. */
function tellPeriod(paper: Paper, passage: Passage, found: Found<string>[], index: number): Told | undefined {
  const isJoint = (one?: Found<string>, other?: Found<string>) => {
    // Days are compared as strings, so they must sort in order of time. Equal or falling dates
    // make no period.
    if (!one || !other || one.value >= other.value) return false;
    const joint = passage.key.slice(one.to, other.from);
    // `untilJoint` accepts mere punctuation too, so the first test asks for a real connector:
    // "1.4.2025, 1.4.2026" is a list, not a period.
    return /\b(do|to|until|till|through|bis|and|und|in|i)\b|[-–—/]/.test(joint) && untilJoint.test(joint);
  };
  const here = found[index]!;
  const isStart = isJoint(here, found[index + 1]);
  // In a chain of three joined dates the middle one counts as the start of the second pair, never
  // as both.
  const isEnd = !isStart && isJoint(found[index - 1], here);
  if (!isStart && !isEnd) return;
  const first = isStart ? here : found[index - 1]!;
  const { begin, end } = sentenceAt(passage, first.from, here.to);
  // Both dates are judged by the words before the first one, as between them stands nothing but
  // the joint.
  const before = passage.key.slice(begin, first.from);
  if (hasWord(foreignDates, before) || hasWord(otherMatters, passage.key.slice(begin, end)))
    return { meaning: 'other', trust: 1 };
  // With little more than "od" before the dates, the label is likely in the cell to the left, as
  // in a table.
  const left = before.trim().length < 8 ? leftOf(paper.sheet, passage.cells[0]!)?.key : undefined;
  const context = `${left ?? ''} ${before}`;
  const label = labelBefore(dateLabels, context);
  if (label?.meaning === 'other' || label?.meaning === 'inspected') return { meaning: 'other', trust: 1 };
  // The old end must not become a start: of "changed from 31 December 2027 to 31 December 2029"
  // the first date is 'other', the second 'end' with 0.9.
  if (changedFrom.test(before))
    return isStart ? { meaning: 'other', trust: 1 } : { meaning: label?.meaning ?? 'end', trust: 0.9 };
  const isNamed = hasWord(periodLabels, context) || label?.meaning === 'start' || label?.meaning === 'end';
  // A named period gets 0.97. "U periodu od" names nothing of its own and gets 0.85 for its "od";
  // two dates without such words get 0.6.
  const trust = isNamed && !isOfAnything(context) ? 0.97 : fromWord.test(before) ? 0.85 : 0.6;
  return { meaning: isStart ? 'start' : 'end', trust, label: left };
}
