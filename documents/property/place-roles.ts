import type { Token } from './addresses.ts';
import { leftOf, sentenceAt, type Paper, type Passage } from './paper.ts';
import { wording } from './wording.ts';

/** A passage in the words by which places are found. */
export type PlaceText = {
  passage: Passage;
  words: string[];
  tokens: Token[];
  /** Of two cells, where the second one begins. What stands in it alone is read with its own passage. */
  joint?: number;
};

/** What a paper says of an address: it is about it, somebody has his seat there, or it only lies beside. */
export type Role = 'object' | 'seat' | 'neighbour' | undefined;

const objectWords = wording(`
  mest* osiguranja, adres* (objekta|nepokretnosti|zgrade|stana), lokacij*, objek*, zgrad*, predmet*, nalazi, nalazeci, nalaze, na adresi, stan, stana, stanu, lokal*, prostor*, (nekretnin*|nepokretnost*) (u|na|koj*|se), kancelarij*, hal(a|e|u|i), parcel*, magacin*, ku[zc]*, mesto*, ulici, bulevaru, adresa
  (premises|property|building*|location*) insured, premises, property, located, situated, location*, building*, site, risk address, flat, unit, suite, apartment*, known as, office*, warehouse
  [a-z]*objekt*, [a-z]*gebaude*, liegenschaft*, top, versicherungsort*, risiko(ort|adresse|anschrift)*, gelegen*, mietgegenstand*, mietobjekt*, wohnung*, grundstuck*, standort*, bauvorhaben*, wohnhaus*, geschaftslokal*, adresse, in der, bezeichnung
  stavb*, stanovanj*, naslov*, nepremicnin*, nahaja*, lezi, lezec*, poslovn* prostor*
`);
const seatWords = wording(`
  zakupodav*, najmo*, zakupac, zakupc*, ugovarac*, osiguranik*, osiguravac*, sedist*, investitor*, vlasnik*, naruci*, stanuje, prebivalist*, za dostav*, izdaval*, klijent*, zastupa*, izvodac*, izvrsilac*, organizacij*, kupac, iz
  landlord*, tenant*, lessor*, lessee*, insured, policyholder, insurer, registered office, resid*, mailing address, correspondence, owner*, applicant*, broker*, agent*, notices, contractor*, client, customer, payee
  vermieter*, mieter*, versicherungsnehmer*, eigentumer*, sitz, wohnhaft*, bauwerber*, auftraggeber*, kunde*, versicherer*, makler*, verwalter*, aussteller*, ersteller*, postanschrift
  najemodajal*, najemnik*, najemnic*, zavaroval*, sklenitelj*, sedez*, stanujoc*, lastnik*, narocnik*, izdelovalec*, izdajatelj*
`);
const companyForms =
  /(?<=[a-z] )(d\. ?o\. ?o|a\. ?d|d\. ?d|s\. ?p|gmbh|mbh|ag|kg|og|e\.u|ltd|llc|inc|plc)(?![a-z])/g;
export const companyForm = /^(d\.?o\.?o|a\.?d|d\.?d|s\.?p|gmbh|ag|kg|og|ltd|limited|llc|inc|plc)\b/;
const besideWords =
  /\b(uz medu|meda\S*|granici|zajednick\S* \S+ sa?|susedn\S*|pored|iznad|ispod|preko puta|u blizini|next to|shared with|common with|adjacent|adjoining|neighbou?r\S*|opposite|above|below|near|neben|gemeinsam mit|angrenz\S*|benachbart\S*|gegenuber|oberhalb|unterhalb|uber|sosednj\S*|poleg|nad|pod|meji)(?: [a-z.]+){0,4}(?: \d+[a-z]?,? (?:i|and|und|in|ter)(?: [a-z.]+)?)*\W*$/;

/** "Iznad stana broj 5", "uz među sa parcelom …" */
export const isBeside = (before: string) => besideWords.test(before);

export function roleAt({ sheet }: Paper, { passage, words }: PlaceText, word: number): Role {
  const start = passage.words[word]?.text === words[word] ? passage.words[word]!.at : 0;
  const before = passage.key.slice(Math.max(sentenceAt(passage, start, start).begin, start - 160), start);
  if (isBeside(before)) return 'neighbour';
  const [cell] = passage.cells;
  const told = lastRole(before);
  if (told) return told;
  const left = leftOf(sheet, cell!);
  if (left) return lastRole(left.key.slice(0, 80));
  // An address stands below the name of whom it belongs to.
  for (let line = cell!.line - 1; line >= Math.max(0, cell!.line - 3); line--) {
    const above = sheet.lines[line]!.cells.find(
      (one) => one.page === cell!.page && Math.abs(one.x - cell!.x) < cell!.h
    );
    if (!above || above.text.length > 60) return;
    const role = lastRole(above.key);
    if (role) return role;
  }
}

function lastRole(text: string): Role {
  const ends = (role: Role, pattern: RegExp) =>
    Array.from(text.matchAll(pattern), ({ index, 0: word }) => ({
      role,
      end: index + word.length,
      length: word.length
    }));
  // "Stan plus d.o.o., Futoški put 2": what stands behind a company's name is its seat.
  const words = [...ends('object', objectWords), ...ends('seat', seatWords), ...ends('seat', companyForms)];
  // "Property insured" and "registered office" say more than their last words.
  return words.sort((one, other) => other.end - one.end || other.length - one.length)[0]?.role;
}
