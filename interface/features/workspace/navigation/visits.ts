import type { IconName } from '#components/icons.ts';
import type { Region } from '#contract/shapes.ts';
import { pageByHref, pageById } from './registry.ts';
import type { NavItem } from './model.ts';

type PageVisit = { id: string; href: string; visits: number; lastVisit: number; icon: IconName };
export type PageVisitState = {
  pageVisits: Record<string, PageVisit>;
  recentPageIds: string[];
  currentPageId?: string;
  lastUpdated?: number;
  region?: Region;
};
type VisitedPage = {
  id?: string;
  href?: string;
  icon?: IconName;
  /** Shown as current, but not worth returning to. */
  isContextOnly?: boolean;
  /** The page that counts as current instead of this one. */
  contextId?: string;
};

const defaultIcon: IconName = 'lucide:file';
const maxVisits = 50;
const maxRecentPages = 8;

/** The user's pages, the last visited first. Records of one page under several names become one. */
export function rankPageVisits(
  visits: unknown,
  { region = 'rs', max = maxVisits }: { region?: Region; max?: number } = {}
) {
  const stored = isRecord(visits) && isRecord(visits.pageVisits) ? visits.pageVisits : visits;
  if (!isRecord(stored)) return {};
  const merged = new Map<string, PageVisit>();
  for (const [key, value] of Object.entries(stored)) {
    const record = isRecord(value) ? value : {};
    const page = pageById(key, region) ?? pageByHref(String(record.href ?? key), region);
    if (!page?.id || !page.href) continue;
    const known = merged.get(page.id);
    merged.set(page.id, {
      id: page.id,
      href: page.href,
      icon: page.icon ?? defaultIcon,
      visits: finite(record.visits, 1) + (known?.visits ?? 0),
      lastVisit: Math.max(finite(record.lastVisit, 0), known?.lastVisit ?? 0)
    });
  }
  const ranked = [...merged.values()].sort((a, b) => b.lastVisit - a.lastVisit || b.visits - a.visits);
  return Object.fromEntries(ranked.slice(0, finite(max, maxVisits)).map((visit) => [visit.id, visit]));
}

export function recordPageVisit(
  state: PageVisitState,
  page: VisitedPage,
  { region = state.region ?? 'rs', now = Date.now() }: { region?: Region; now?: number } = {}
): PageVisitState {
  if (!page.id) return state;
  const known = state.pageVisits[page.id];
  const visit = {
    id: page.id,
    href: page.href ?? known?.href ?? '',
    icon: page.icon ?? known?.icon ?? defaultIcon,
    visits: Math.max(0, known?.visits ?? 0) + 1,
    lastVisit: now
  };
  const recent = knownPages(state.recentPageIds, region);
  return {
    ...state,
    pageVisits: rankPageVisits({ ...state.pageVisits, [page.id]: visit }, { region }),
    recentPageIds: page.isContextOnly
      ? recent
      : [page.id, ...recent.filter((id) => id !== page.id)].slice(0, maxRecentPages),
    currentPageId: page.contextId ?? page.id,
    lastUpdated: now
  };
}

/** Reads the stored history, whichever version of the page wrote it. */
export function parsePageVisits(
  stored: unknown,
  region: Region
): Pick<PageVisitState, 'pageVisits' | 'recentPageIds'> {
  const state = typeof stored === 'string' ? parsed(stored) : stored;
  if (!isRecord(state)) return { pageVisits: {}, recentPageIds: [] };
  const pageVisits = rankPageVisits(state.pageVisits ?? state.visits ?? state, { region });
  const recent = knownPages(state.recentPageIds ?? state.recent, region);
  return {
    pageVisits,
    recentPageIds: recent.length > 0 ? recent : Object.keys(pageVisits).slice(0, maxRecentPages)
  };
}

/** A visit as the list of recent pages shows it, or null for a page that this region lacks. */
export function normalizePageVisit(visit: Partial<PageVisit>, region: Region): (NavItem & PageVisit) | null {
  const page = pageById(visit.id ?? '', region);
  if (!page?.id || !page.href) return null;
  return {
    ...page,
    id: page.id,
    href: page.href,
    icon: page.icon ?? visit.icon ?? defaultIcon,
    visits: Math.max(0, finite(visit.visits, 0)),
    lastVisit: Math.max(0, finite(visit.lastVisit, 0))
  };
}

function knownPages(ids: unknown, region: Region) {
  const list = Array.isArray(ids) ? (ids as unknown[]) : [];
  return list
    .filter((id): id is string => typeof id === 'string' && Boolean(pageById(id, region)))
    .slice(0, maxRecentPages);
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const finite = (value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
