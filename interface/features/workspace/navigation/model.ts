import type { ModuleName, Modules } from '#contract/company.ts';
import type { Family, FamilyAccess, PermissionKey } from '#contract/permissions.ts';
import type { Region } from '#contract/shapes.ts';
import type { NavigationPrefs } from '#contract/user.ts';
import type { IconName } from '#components/icons.ts';
import { documentsModeTarget } from '../documents-mode.ts';

/** How much waits for the user behind an entry, and what that is. */
export type Waiting = { count: number; title: string };

/** An entry of the navigation; a section is one with `items`. */
export type NavItem = {
  /** Saved orders and hidden lists refer to it: it never changes. */
  key: string;
  /** The page's identity in the history of visits. */
  id?: string;
  /** Written without region. */
  href?: string;
  /** Other addresses that belong to the entry, such as a list's forms; the longest match decides. */
  contains?: string[];
  icon?: IconName;
  label?: string;
  labelKey?: string;
  /** Several keys, shown joined. */
  labelKeys?: string[];
  labelKeyByRegion?: Partial<Record<Region, string>>;
  labelKeysByRegion?: Partial<Record<Region, string[]>>;
  /** Where the entry exists; absent: everywhere. */
  regions?: Region[];
  /** All of these modules must be on. */
  module?: ModuleName | ModuleName[];
  permission?: PermissionKey;
  /** The user needs any one of these. */
  permissionAny?: PermissionKey[];
  permissionAnyByRegion?: Partial<Record<Region, PermissionKey[]>>;
  /** By which support staff see the page; without one it isn't for them. */
  family?: Family;
  /** Not for the company's outside accountants. */
  membersOnly?: boolean;
  /** Whether there is anything for the user; who follows a link gets there all the same. */
  isOffered?: () => boolean;
  /** Its number stands beside the entry, and is asked for again when there is news. */
  countWaiting?: (companyId: string, signal: AbortSignal) => Promise<Waiting>;
  /** What it reads says that the number may have changed. */
  changes?: () => unknown;
  items?: NavItem[];
  children?: NavItem[];
};

export type NavigationContext = {
  region?: Region;
  /** Null until the company's modules are known: then no entry hides for them. */
  modules?: Modules | null;
  permissionState?: PermissionKey[] | { company_id?: string | number; permissions?: PermissionKey[] } | null;
  companyId?: string | number | null;
  /** What was opened to support staff; absent for whoever belongs to the company. */
  families?: FamilyAccess[];
  /** He works for the company from outside. */
  isAccountant?: boolean;
  /** The company's home and business pages lead to the drive. */
  isDocumentsMode?: boolean;
};

type Translate = (key: string) => string;

/** Entries in the user's order; ones that his order doesn't know stay beside their usual neighbour. */
export function applySavedOrder<Entry extends { key: string }>(
  entries: Entry[],
  savedKeys?: string[]
): Entry[] {
  if (!Array.isArray(savedKeys) || savedKeys.length === 0) return [...entries];
  const ordered: Entry[] = [];
  for (const key of savedKeys) {
    const entry = entries.find((candidate) => candidate.key === key);
    if (entry && !ordered.includes(entry)) ordered.push(entry);
  }
  for (const [index, entry] of entries.entries()) {
    if (ordered.includes(entry)) continue;
    const neighbour = entries.slice(0, index).findLast((before) => ordered.includes(before));
    ordered.splice(neighbour ? ordered.indexOf(neighbour) + 1 : 0, 0, entry);
  }
  return ordered;
}

/** The sections that this user sees in this company; one without entries never shows. */
export function buildNavigationSections(
  registry: NavItem[],
  prefs: NavigationPrefs,
  context: NavigationContext
) {
  const { sectionOrder, itemOrder = {}, hidden = [] } = prefs;
  const region = context.region ?? 'rs';
  const labelled = (entry: NavItem) => ({
    ...entry,
    labelKey: entry.labelKeyByRegion?.[region] ?? entry.labelKey
  });
  const isShown = (entry: NavItem) => !hidden.includes(entry.key) && isNavItemVisible(entry, context);

  return applySavedOrder(registry, sectionOrder)
    .filter(isShown)
    .map((section) => ({
      ...labelled(section),
      items: applySavedOrder(section.items ?? [], itemOrder[section.key])
        .filter(isShown)
        .map((entry) => ({ ...labelled(entry), children: entry.children?.filter(isShown).map(labelled) }))
        // A group is there for what it holds.
        .filter((entry) => entry.children?.length !== 0)
    }))
    .filter((section) => section.items.length > 0);
}

/** The one test of region, mode, modules and permissions. */
export function isNavItemVisible(entry: NavItem, context: NavigationContext) {
  const region = context.region ?? 'rs';
  if (entry.regions && !entry.regions.includes(region)) return false;
  if (entry.isOffered && !entry.isOffered()) return false;
  const { modules, companyId } = context;
  if (context.isDocumentsMode && entry.href && documentsModeTarget(entry.href, String(companyId)))
    return false;
  if (modules && [entry.module ?? []].flat().some((name) => modules[name] !== true)) return false;
  return mayOpen(entry, context);
}

/** Whether the user has a right to the page; the service decides where his rights aren't known. */
export function mayOpen(entry: NavItem, context: NavigationContext) {
  if (entry.membersOnly && context.isAccountant) return false;
  const { region = 'rs', permissionState: state, families } = context;
  if (families && entry.href && !(entry.family && families.includes(`${entry.family}:read`))) return false;
  const needed =
    entry.permissionAnyByRegion?.[region] ??
    entry.permissionAny ??
    (entry.permission ? [entry.permission] : []);
  if (needed.length === 0 || !state) return true;
  if (Array.isArray(state)) return holdsAny(state, needed);
  // Another company's rights say nothing about this one: the service decides.
  if (state.company_id !== undefined && String(state.company_id) !== String(context.companyId)) return true;
  return Array.isArray(state.permissions) ? holdsAny(state.permissions, needed) : true;
}

const holdsAny = (held: PermissionKey[], needed: PermissionKey[]) =>
  held.includes('*') || needed.some((key) => held.includes(key));

export function navItemLabel(entry: NavItem | null | undefined, translate: Translate, region: Region = 'rs') {
  if (!entry) return '';
  const textOf = (key: string | undefined) => {
    const text = key ? translate(key).trim() : '';
    return text === key ? '' : text;
  };
  const texts = (entry.labelKeysByRegion?.[region] ?? entry.labelKeys ?? []).map(textOf);
  if (texts.length > 0 && texts.every(Boolean)) return texts.join(' · ');
  return textOf(entry.labelKeyByRegion?.[region] ?? entry.labelKey) || (entry.label ?? '');
}

/** The entry's address for a location: some pages are one in the navigation, whatever their query says. */
export function settingsRouteFor(path: string, query: Pick<URLSearchParams, 'get'>) {
  if (path === '/company/settings') {
    const [tab, subtab] = [query.get('tab'), query.get('subtab')];
    if (tab === 'automation') return '/company/workflows';
    if (!tab) return path;
    return `${path}?tab=${encodeURIComponent(tab)}${subtab ? `&subtab=${encodeURIComponent(subtab)}` : ''}`;
  }
  if (path === '/company/invoices/add/foreign' && query.get('kind') === 'proforma')
    return `${path}?kind=proforma`;
  return path;
}

/** The entry that a location belongs to: a page inside another, such as one invoice, keeps its list marked. */
export function findCurrentEntry(sections: NavItem[], href: string) {
  const places = sections
    .flatMap(({ items = [] }) => items.flatMap((entry) => entry.children ?? [entry]))
    .flatMap((entry) => [entry.href ?? '', ...(entry.contains ?? [])].map((prefix) => ({ entry, prefix })));
  // Every company address begins like the home's.
  const holds = (prefix: string) =>
    href === prefix || (prefix !== '/company' && ['/', '?'].some((end) => href.startsWith(prefix + end)));
  return places.filter(({ prefix }) => holds(prefix)).sort((a, b) => b.prefix.length - a.prefix.length)[0]
    ?.entry;
}
