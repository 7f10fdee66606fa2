/** In the order of the issues; those that nothing has are left out. */
export const groupByIssue = <Issue extends string, Item extends { issue: Issue }>(
  items: Item[],
  order: readonly Issue[]
) =>
  order
    .map((issue) => ({ issue, items: items.filter((item) => item.issue === issue) }))
    .filter((group) => group.items.length > 0);

const longest = 60;

export function shorten(text: string) {
  const letters = Array.from(text);
  return letters.length > longest ? `${letters.slice(0, longest).join('')}…` : text || '-';
}
