export const sumOf = <Field extends string>(counted: Record<Field, number>[], field: Field) =>
  counted.reduce((sum, entry) => sum + entry[field], 0);

/** What the home doesn't show, by the list that does. `shown` names the list of each document that it shows. */
export const othersThan = <List, Standing extends { count: number }>(
  shown: List[],
  standings: Standing[],
  listOf: (standing: Standing) => List
) =>
  [...Map.groupBy(standings, listOf)].flatMap(([list, meant]) => {
    const count = sumOf(meant, 'count') - shown.filter((one) => one === list).length;
    return count > 0 ? { list, count } : [];
  });
