import { plain } from '../invoices/sheet.ts';
import { hasWord, wording } from './wording.ts';

/** What insurances cover, in the words of Serbian, English, German and Slovenian policies. */
const perils: [string, RegExp][] = [
  [
    'liability',
    wording(`
      odgovornost*, (third party |public |owners? |property owners? )?liabilit*, [a-z]*haftpflicht*, [a-z]*haftung*
    `)
  ],
  [
    'damage',
    wording(`
      pozar*, oluj*, grad, grom*, eksplozij*, zemljotres*, poplav*, izliv*, stakl*, svi rizici
      fire, storm*, hail, lightning, explosion, earthquake, flood*, escape of water, water damage, burst pipe*, glass, all risks?
      [a-z]*feuer*, [a-z]*brand[a-z]*, [a-z]*sturm*, hagel*, blitz*, explosion*, erdbeben*, [a-z]*leitungswasser*, [a-z]*glas[a-z]*, elementar*, allgefahr*
      vihar*, toc(a|e|i), strel*, potres*, izliv*
    `)
  ],
  [
    'theft',
    wording(
      `provaln*, krad*, razbojnis*, theft, burglary, robbery, [a-z]*einbruch*, [a-z]*diebstahl*, vlom*, tatvin*`
    )
  ],
  [
    'machines',
    wording(
      `lom masin*, masin*, machinery, equipment breakdown, [a-z]*maschinen[a-z]*, strojelom*, lift*, elevator*, aufzug*`
    )
  ],
  [
    'rent',
    wording(`(gubit*|gubic*) (zakup|kirij|najam)*, loss of rent, rental income, mietausfall*, mietverlust*`)
  ]
];
/** Of a policy that names nothing but these, any damage is meant. */
const things = wording(`
  imovin*, zgrad*, objekt*, buildings?, property, contents, [a-z]*gebaude*, inhalt, stavb*, premozenj*, nepremicnin*
`);

function perilsIn(coverage: string) {
  const key = plain(coverage);
  const found = perils.filter(([, words]) => hasWord(words, key)).map(([peril]) => peril);
  return found.length === 0 && hasWord(things, key) ? ['damage'] : found;
}
const wordsIn = (coverage: string) =>
  plain(coverage)
    .match(/[a-z]{4,}/g)
    ?.map((word) => word.slice(0, 5)) ?? [];

/** Whether a policy goes on with what another one has covered: each insurer has words of its own. Who says nothing may. */
export function isSameCoverage(one: string, other: string) {
  if (!one.trim() || !other.trim()) return true;
  const [some, others] = [perilsIn(one), perilsIn(other)];
  if (some.length > 0 && others.length > 0) return some.some((peril) => others.includes(peril));
  return wordsIn(one).some((word) => wordsIn(other).includes(word));
}
