import type { ListQuery } from '#components/table/server-list.svelte.ts';

export type AccountFilters = { state: '' | 'enabled' | 'disabled' };

/** What the service is asked for to show a list of companies or people, of which it can sort these columns. */
export const accountQuery = <Column extends string>(
  { page, perPage, search, sort, filters }: ListQuery & { filters: AccountFilters },
  columns: readonly Column[]
) => ({
  page,
  per_page: perPage,
  search: search.trim() || undefined,
  state: filters.state || undefined,
  order_by: columns.find((column) => column === sort?.column),
  is_descending: sort?.direction !== 'asc'
});
