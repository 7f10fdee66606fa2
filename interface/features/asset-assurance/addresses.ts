/*
 * Builds the addresses of the portfolio pages from one root. The pages of a single portfolio go
 * through portfolioPath, which encodes the id, adds page and query and hands the result to
 * regionPath; the start page and the settings call regionPath themselves.
 */
import { regionPath } from '#core/addresses.ts';

const root = '/company/asset-assurance';
/**
 * Undefined and empty values are left out, and without any left there is no question mark: {
 * issue: 'a', entity: '' } ends in "?issue=a".
 */
const withQuery = (path: string, query: Record<string, string | undefined> = {}) => {
  const given = Object.entries(query).filter((entry): entry is [string, string] => Boolean(entry[1]));
  return given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path;
};
/**
 * Only the id is encoded here. The page is joined as it stands, so an id inside it has to be
 * encoded by the caller, as fields does.
 */
const portfolioPath = (id: string, page = '', query?: Record<string, string | undefined>) =>
  regionPath(withQuery(`${root}/portfolios/${encodeURIComponent(id)}${page}`, query));

/**
 * The type below is drawn from this list, so a name added here is allowed there at once.
 */
export const settingsSections = [
  'requirements',
  'types',
  'portfolio',
  'sources',
  'processing',
  'team',
  'support'
] as const;
export type SettingsSection = (typeof settingsSections)[number];

/** Every address of a portfolio's pages. */
export const portfolioAddresses = {
  start: () => regionPath(root),
  overview: (id: string) => portfolioPath(id),
  issues: (id: string, query: { issue?: string; entity?: string } = {}) =>
    portfolioPath(id, '/issues', query),
  deadlines: (id: string, query: { issue?: string; entity?: string } = {}) =>
    portfolioPath(id, '/deadlines', query),
  review: (id: string) => portfolioPath(id, '/review'),
  renewals: (id: string) => portfolioPath(id, '/deadlines/renewals'),
  properties: (id: string, query: { entity?: string; tab?: string } = {}) =>
    portfolioPath(id, '/properties', query),
  documents: (
    id: string,
    query: Partial<
      Record<'entity_id' | 'state' | 'document' | 'category' | 'search' | 'page', string | undefined>
    > = {}
  ) => portfolioPath(id, '/documents', query),
  /** The values of one place, with the papers that tell them. */
  fields: (id: string, entityId: string, query: { field?: string; claim?: string } = {}) =>
    portfolioPath(id, `/properties/${encodeURIComponent(entityId)}/fields`, query),
  import: (id: string) => portfolioPath(id, '/properties/import'),
  // The hash goes behind the finished path.
  sources: (id: string, runs = false) => `${portfolioPath(id, '/sources')}${runs ? '#processing-runs' : ''}`,
  reports: (id: string, query: { report?: string } = {}) => portfolioPath(id, '/reports', query),
  // The portfolio travels in the query here and not in the path.
  settings: (id: string, section?: SettingsSection) =>
    regionPath(withQuery(`${root}/settings`, { portfolio: id, section }))
};
