import { translate } from '#core/language.svelte.ts';

const units: Record<string, [one: string, few: string, many: string]> = {
  kom: ['kom', 'kom', 'kom'],
  fascikla: ['fascikla', 'fascikle', 'fascikli'],
  registrator: ['registrator', 'registratora', 'registratora'],
  'dužni metar': ['dužni metar', 'dužna metra', 'dužnih metara'],
  dokument: ['dokument', 'dokumenta', 'dokumenata']
};

const texts = {
  kom: 'archive.units.piece',
  fascikla: 'archive.units.folder',
  registrator: 'archive.units.binder',
  'dužni metar': 'archive.units.metre',
  dokument: 'archive.units.document'
} as const;

/** The unit after its count, in the page's language; one that somebody has named himself stays as it is. */
export const unitText = (count: number, unit: string) =>
  Object.hasOwn(texts, unit) ? translate(texts[unit as keyof typeof texts], { values: { count } }) : unit;

/** What is handed over is Serbian whatever language the page speaks; a part of a thing counts as many. */
export function serbianPluralForm(count: unknown, unit: string) {
  const forms = units[unit];
  if (!forms) return unit;
  const number = Math.abs(Number(count) || 0);
  const [last, lastTwo] = [number % 10, number % 100];
  if (lastTwo >= 11 && lastTwo <= 14) return forms[2];
  if (last === 1) return forms[0];
  return [2, 3, 4].includes(last) ? forms[1] : forms[2];
}
