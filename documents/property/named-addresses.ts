/*
 * Proposes new buildings from street addresses in passages where no known place was found. Each
 * passage becomes one string that keeps its line breaks, a pattern picks out street, number and
 * town, and word lists and the role then sift the matches. What is left goes into a map by street
 * and number, where a later mention can only add a missing town. The signs must be complete
 * beforehand, since they decide which passages are passed over.
 */
import { cyrillicToLatin } from '#domain/transliteration.ts';
import { plain } from '../invoices/sheet.ts';
import { readAddress } from './addresses.ts';
import type { Paper } from './paper.ts';
import { roleAt, type PlaceText } from './place-roles.ts';
import type { Sign } from './place-signs.ts';
import { inNominative, townInNominative } from './nominative.ts';
import { wording } from './wording.ts';

/** An address, or a unit of a known building, that no place has yet. */
export type NamedPlace = {
  entity_type: 'building' | 'unit';
  parent_id: string | null;
  display_name: string;
  unit_reference: string;
  address_line: string;
  postal_code: string;
  city: string;
  confidence: number;
  /**
   * As the paper writes it, in its own script and case, perhaps with a line break inside.
   */
  quote: string;
};

/**
 * After a space "u" and "i" are words, not house letters: "12 u Beogradu" is house 12. A fifth
 * digit or a dot behind the number rules it out.
 */
const house = String.raw`(?:\d{1,4}(?: ?(?!(?<= )[uiуи])[a-zA-ZА-Яа-я])?(?:[/-]\d+)*|bb|b\.b\.|бб)(?![\p{L}\d.²])`;
/**
 * Only after a comma may the town stand on the next line.
 */
const address = new RegExp(
  String.raw`(?<line>(?:(?:[Uu]l|[Uu]lica|[Bb]ul|[Bb]ulevar|[Уу]л|[Уу]лица|[Бб]ул|[Бб]улевар)\.?\s(?:\p{Ll}{3,}\s)?)?\p{Lu}[\p{L}.'-]+(?:\s(?:[\p{Lu}IVX][\p{L}.'-]*|ulica|ul\.|cesta|trg|put|pot|bulevar|od|de|der|na|и)){0,4},?\s(?:(?:br|broj|бр|број|No|Nr|št)\.? ?)?${house}|\d{1,4}[a-z]? (?:\p{Lu}[\p{L}'-]+ ){1,3}(?:Street|St|Road|Rd|Lane|Avenue|Ave|Drive|Square|Way|Close|Court|Place))(?:(?:,\s| )(?<where>[uvу] )?(?:(?<code>(?:[A-Z]{1,2}-)?\d{4,5})\s)?(?<city>\p{Lu}\p{Ll}+(?: \p{Lu}\p{Ll}*)?))?`,
  'gu'
);
/** What else has a capital and a number. */
const noStreet = wording(`
  alle, ukupno, clan*, aneks*, polis*, stan, lokal*, kancelarij*, hal(a|e), broj, datum, sprat, prilog*, tabel*, r, rsd, eur, usd, din, pib, mb, jmbg, iban, kp, ko, od, do
  flat, unit, suite, apartment*, office, page, section, article, floor, no, from, to, tel, fax, class, exhibit*
  top, wohnung*, seite, artikel, stock, etage, nr, ez, von, bis, die, das, zahl
  januar*, februar*, mart*, april*, maj*, may, mai, jun*, jul*, avgust*, august*, septemb*, okto*, octo*, novemb*, dece*, dezem*, janner, marz, march, january, february
  razred*, klas*, del, soba, enota
`);
const streetWords =
  /\b(ul|ulica|ulici|bul|bulevar|cesta|trg|strasse|str|gasse|street|road|lane|avenue)\b|(strasse|str\.|gasse) ?\d/;

/** The addresses that a paper is about, where no known place stands; each once, with its town where one is told. */
export function namedAddresses(paper: Paper, texts: PlaceText[], signs: Sign[]): NamedPlace[] {
  const known = new Set(signs.map(({ passage }) => passage));
  const named = new Map<string, NamedPlace>();
  for (const text of texts) {
    // roleAt compares both lists at the same position, so a text must have as many words as its
    // passage.
    if (known.has(text.passage) || text.words.length !== text.passage.words.length) continue;
    // A town's name doesn't go on in the next line.
    const written = text.passage.words
      .map(
        ({ text: word, y }, at, all) => (at && Math.abs(all[at - 1]!.y - y) > 3 ? '\n' : at ? ' ' : '') + word
      )
      .join('');
    for (const { index, 0: quote, groups } of written.matchAll(address)) {
      const { code = '', city = '', where } = groups!;
      // "Gebäude Pittlerstr. 5"
      const line = groups!
        .line!.replace(/\s+/g, ' ')
        .replace(/^(?:Zgrad|Objek|Gebäude|Building|Stavb|Зград|Објек)\p{L}* /u, '');
      if (plain(line).search(noStreet) === 0 || plain(city).search(noStreet) === 0) continue;
      // One separator stands before each further word, so counting them gives the position: "Stan
      // u " before the match means word 2.
      const word = written.slice(0, index).split(/\s/).length - 1;
      if (roleAt(paper, text, word) !== 'object') continue;
      const hasTown = city !== '' || code !== '';
      // Without a town, any words with a number look like an address.
      if (!hasTown && !streetWords.test(plain(line))) continue;
      const { street, number } = readAddress(line);
      const key = [...street, number].join(' ');
      const before = named.get(key);
      // "Ružina ulica 8" gives way to a later "Ružina ulica 8, Beograd", but the first town told
      // stays.
      if (before && (!hasTown || before.city || before.postal_code)) continue;
      const name = inNominative(line.trim());
      named.set(key, {
        entity_type: 'building',
        parent_id: null,
        display_name: name,
        unit_reference: '',
        address_line: name,
        postal_code: code,
        city: where ? townInNominative(city) : cyrillicToLatin(city),
        confidence: hasTown ? 0.8 : 0.7,
        quote: quote.trim()
      });
    }
  }
  // A replaced entry keeps its place in the map, so the order is that of first mention.
  return [...named.values()];
}
