const rules = new Intl.PluralRules('sr');

/** The form of a Serbian word that goes with a count: 1 stavka, 2 stavke, 5 stavki, 21 stavka. */
export function srbPlural(count: number, one: string, few: string, many: string) {
  const form = rules.select(count);
  return form === 'one' ? one : form === 'few' ? few : many;
}
