import { daysIn } from '../reading/days.ts';
import type { Meaning } from './labels.ts';
import { hasWord, wording } from './wording.ts';

/** What a paper says of a value. */
export type Said = {
  /** Its label, where it stands apart: to the left, above or below. */
  label: string;
  /** Its sentence before it and, up to the next value, behind it. */
  before: string;
  after: string;
  /** The words before it that begin with a capital, as names do; none in German, where all nouns do. */
  names: string[];
  hasNext: boolean;
  /** Headings above it and what stands beside it. */
  around: string;
};

/**
 * From 0.9 on a value counts without a person. A label alone isn't enough for that: "Rent" can be that of a week, of a
 * neighbour or of last year, and nobody can list all that may qualify it. So each word around the value must be one
 * that papers use where they plainly state it; one that isn't known here leaves the decision to a person.
 */
export const mostUnproven = 0.85;

/** Words with which leases, policies, certificates and permits state their days and sums, and which change neither. */
const plainWords = wording(`
  i, a, te, pa, je, su, se, da, u, na, za, od, do, po, sa, s, kao, to jest, tj, odnosno, kada, koj(i|a|e), ov(aj|og|im|e|a), (pod)?zakup(a|u|om)?, (pod)?zakup(ac|ca|cu|cem), zakupodav*, najam, najma, najmu, najmo*, ugovor(a|u|om)?, ugovorn* stran*, odnos*, predmet*, rok(a|u|om)?, trajanj*, traj(e|ace), period(a|u)?, (ne)?odreden*, vrem*, zakljucuj*, pocin*, pocet*, poce(v|vsi), tec(i|e), prestaj*, prestank*, zavrsav*, istic*, istek(a|om|ne)?, kraj*, vaz(i|enj*), bez, otkaz(a|nim|ni)?, zakljucno, dan(a|om|e)?, godin(a|e|u|om)?, god, mesec(a|i|u)?, cas(a|ova)?, sat(i|a)?, clan*, datum*, vreme, daj(e|u), izdaj(e|u), uzima, prima, osiguranj*, osigurav*, pokric(e|a|u), polis(a|e|u), potpis*, pri, redovn*, produz*, promen*, (jedn|dv|tri|cetiri|pet|sest|sedam|osam|devet|deset|dvanaest)[a-z]{0,3}, novi, nov(a|o|e|og), stan(a|u)?, lokal(a|u)?, (poslovn* )?prostor(a|u)?, kancelarij(a|e|u), zgrad(a|e|i), ulic(a|e|i), sprat(u|a)?, prizemlj(e|u)
  the, a, an, this, of, on, in, at, to, by, and, is, are, be, it, its, shall, will, for, from, until, including, inclusive, with, effect, lease, tenancy, (sub)?tenant*, landlord*, less(or|ee)*, part(y|ies), term*, period, agreement, contract, polic(y|ies), insurance, insured, cover*, certificate, date*, day, days, month*, year*, time, noon, midnight, am, pm, whole, full, new, fixed, regular, mm, dd, yyyy, extended, prolonged, renewed, changed, one, two, three, four, five, six, seven, eight, nine, ten, twelve, st, nd, rd, th, leases, lets, ground, floor, flat, unit, suite, office, shop, premises, building, street, avenue
  der, die, das, des, dem, den, ein(e|en|er|es)?, es, und, ist, sind, wird, werden, am, an, im, in, vom, von, ab, bis, zum, zur, zu, mit, auf, fur, daher, somit, (unter)?mietverhaltnis*, [a-z]*mietvertrag*, mieter(in)?, vermieter(in)?, mietgegenstand, vertrag*, vertragsdauer, vertragsverhaltnis*, versicherung*, versicherungsschutz*, dauer, dauert, laufzeit, lauft, (un)?befristet*, (un)?bestimmte, zeit, abgeschlossen, geschlossen, ohne, dass, kundigung, bedarf, verlangert, geandert, geendet hatte, jahr*, monat*, tag*, uhr, datum, neu(e|er|es|en)?, drei, vier, funf, sechs, sieben, acht, neun, zehn, zwolf, zwei, wohnung, geschaftslokal, top, objekt
  in, je, se, ki, za, od, do, na, v, z, s, po, ob, pa, ter, dne, dan*, najem(a|u|om)?, najemn(o|ega) razmerj*, najemn* pogodb*, najemnik*, najemnic(a|e|i), najemodajal*, pogodb(a|e|o), cas(a)?, dolocen*, nedolocen*, sklepa, sklenjen*, sklene, steto, vkljucno, let(o|a|i|ih)?, mesec*, uri?, zavarovanj*, polic(a|e|o), traja(nje)?, podaljsa*, spremen*, pet(ih)?, stir(i|ih), treh, dveh, nov(a|i|o), stanovanj(e|a|u), stavb(a|e|i), pritlicj(e|u)
`);

/** Further words of clauses about rents and deposits. */
const plainWordsOfMoney = wording(`
  iznos(i|a|u|om)?, visin(a|i|u), mesecn*, mjesecn*, eur*, evr*, din(ar*)?, rsd, hiljad*, sto(tin*)?, pedeset, placa(ju)?, placanj*, upla(c|t)*, unapred, tekuc*, dinarsk*, protivvrednost*, srednj*, kurs*, nbs, obavez*, duz(an|na), polaz(e|u), preda(o|la|je), daje, ime, na ime, vrac(a|aju), prestanku, potvrduj*, racun, svak*, najkasnije, povrsin*, obezbeden*
  pay*, monthly, per, calendar, month*, advance, each, every month, amount*, sum, held, protected, scheme, within, deposit*, has, have, paid, as, security, obligations, returned, eur, euro*, gbp, usd, dollar*, pound*, exclusive, plus, net, due, (the )?first day, pcm, pw?cm, under
  betragt, monatlich*, zahlt, zahlen, zahlbar, fallig, hohe, hinterlegt, leistet, erlegt, zahlung, voraus, im voraus, jed(en|es) monats?, werktag, euro, eur, bar, oder, als, bankgarantie, je monat, pro monat, netto, kalt, erlegen, stellt, ubergibt
  znasa, visini, mesecn*, placuj*, placa(l|la)?, evrov, eur, mesec*, podpis*, vsak*
`);

/** What a sentence may speak of where its other words are names or addresses. */
export const subjects = wording(`
  (pod)?zakup(a|u|om)?, najam, najma, ugovor(a|om)?, (izdaje|daje) se, osiguranj(e|a), polis(a|e), kirij*, zakupnin*, najamnin*, depozit*, kaucij*
  lease*, tenancy, term, policy, insurance, rent, deposit*
  [a-z]*miet(e|zins|verhaltnis|vertrag|dauer|beginn|ende)[a-z]*, vertrag*, versicherung*, kaution
  najem(a|u)?, pogodb(a|e), zavarovanj(e|a), polic(a|e), najemnin*, varscin*, kavcij*
`);

/** Wherever they stand near a value, it may be that of another time, thing or case. */
const doubts = wording(`
  star(a|i|o|e|u|og|om|im|ih|oj)?, (pr(e|ij)thodn|dosadasnj|ranij|bivs|dotadasnj|predlozen|predvid|privremen|probn|okvirn|ocekivan|procenjen|susedn|drug|narednog|eventualn|opcij|mogucnost)*, predlog*, nacrt*, primer*, npr, bi, ako, ukoliko, osim, nije, nisu, ne, bila, bio, bilo, iznosila, moze, mogu, opcion*, umanjen*, popust*, oslobod*, samo, privremeno, prva, prve, prvih, prvog, polovin*, do tada
  previous*, prior, former*, old, existing, current, currently, original*, proposed, proposal, draft, example, e\\.g, if, unless, except, not, no longer, was, were, would, may, might, could, option*, estimated, expected, provisional*, temporar*, interim, neighbour*, neighbor*, adjoining, other, another, only, reduced, discount*, half, until then, subject to, guarantor*, head lease
  bisher*, vorherig*, fruher*, ehemalig*, alt(e|er|es|en)?, ursprunglich*, derzeit*, vorgeschlagen*, vorschlag, entwurf, beispiel*, z\\.? ?b, falls, sofern, wenn, ausser, nicht, war, waren, betrug, wurde, ware, kann, konnte, option*, voraussichtlich*, geschatzt*, vorlaufig*, benachbart*, nachbar*, ander*, nur, reduziert*, ermassigt*, halfte
  prejsnj*, dosedanj*, star(a|i|o|e)?, nekdanj*, predlagan*, predlog, osnutek, primer*, npr, ce, razen, ni, niso, bila, bil, bi, lahko, moznost*, opcij*, predviden*, ocenjen*, zacasn*, sosednj*, drug*, samo, znizan*, polovic*
`);

/** Where what is said of the next value begins. */
const nextClause =
  /[,;(]|\b(?:and|und|i|in|a|te|plus|zuzuglich|zzgl|davon|statt|anstelle|umesto|instead of|in place of|namesto)\b/;

/** Whether nothing around a value leaves it open that it is what its label says. */
export function isPlainlySaid(said: Said, labels: [Meaning, RegExp][], asides: RegExp, isMoney: boolean) {
  const known = [
    asides,
    ...labels.flatMap(([meaning, pattern]) => (meaning === 'other' ? [] : [pattern])),
    plainWords,
    ...(isMoney ? [plainWordsOfMoney] : [])
  ];
  const isPlain = (text: string, names: string[] = []) => {
    const days = Array.from(daysIn(text), (day) => day.text);
    const left = [...days, ...known].reduce<string>((rest, one) => rest.replace(one, ' '), text);
    return (left.match(/(?<![a-z\d])[a-z]{2,}/g) ?? []).every((word) => names.includes(word));
  };
  const { label, before, after, names, hasNext, around } = said;
  const end = hasNext ? after.search(nextClause) : isMoney ? -1 : after.search(/[,;(]/);
  const [own, more] = end < 0 ? [after, ''] : [after.slice(0, end), hasNext ? '' : after.slice(end)];
  if (!isPlain(label) || !isPlain(own) || hasWord(doubts, more) || hasWord(doubts, around)) return false;
  const sentences = before.replace(asides, ' ').split('. ');
  // "… lokal 8. Zakup traje …": what begins with its subject is a sentence of its own.
  const first = sentences.findLastIndex((sentence) => sentence.search(subjects) === 0);
  const clauses = sentences.slice(Math.max(0, first)).join('. ').split(clauseEnd);
  const told = clauses.findLastIndex((clause) => !isPlain(clause) || hasWord(subjects, clause));
  if (told < 0) return true;
  // Names and addresses can stand before a clause that tells by itself what it speaks of.
  const isNamed = clauses
    .slice(0, told)
    .every((clause) => isPlain(clause, names) && !hasWord(doubts, clause));
  return isPlain(clauses[told]!) && isNamed;
}

const clauseEnd = /[;:(]|\. |,(?! (?:and|und|i|a|in|te|ter)\b)/;
