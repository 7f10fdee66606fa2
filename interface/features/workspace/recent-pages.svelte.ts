import { currentRegion } from '#core/addresses.ts';
import {
  normalizePageVisit,
  parsePageVisits,
  recordPageVisit,
  type PageVisitState
} from './navigation/visits.ts';
import type { NavItem } from './navigation/model.ts';

const storageKey = 'velmora:page-visits';

/** The pages that this device's user opened last. */
class RecentPages {
  #state = $state.raw<PageVisitState>(readVisits());

  /** Without the page that is open now. */
  get list() {
    const { pageVisits, recentPageIds, currentPageId } = this.#state;
    return recentPageIds
      .filter((id) => id !== currentPageId)
      .flatMap((id) => normalizePageVisit(pageVisits[id] ?? { id }, currentRegion()) ?? []);
  }

  record({ id, href, icon }: NavItem) {
    this.#state = recordPageVisit(this.#state, { id, href, icon }, { region: currentRegion() });
    try {
      localStorage.setItem(storageKey, JSON.stringify(this.#state));
    } catch {}
  }
}

export const recentPages = new RecentPages();

function readVisits(): PageVisitState {
  try {
    return parsePageVisits(localStorage.getItem(storageKey), currentRegion());
  } catch {
    return { pageVisits: {}, recentPageIds: [] };
  }
}
