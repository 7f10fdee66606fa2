import { ServerList } from '#components/table/server-list.svelte.ts';
import {
  getReceivedContent,
  getReceivedSummary,
  listReceivedShares,
  seeReceivedShare,
  type ReceivedShare,
  type ReceivedSharesSummary
} from '#contract/share-received.ts';
import { isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { documentPanels } from '#features/documents/index.ts';
import { saveToComputer } from '#core/save-to-computer.ts';
import { receivedNews } from './received-news.svelte.ts';
import { toReceivedDocument } from './received.ts';

export type ReceivedFilters = {
  status: 'all' | 'new' | 'saved';
  source_company_id: string;
  shared_by_id: string;
};
type Facets = { companies: { id: string; name: string }[]; users: { id: string; name: string }[] };

const longestSearch = 200;

/** What other companies have sent: to one company of the user, or to all of them. */
export class ReceivedList {
  readonly companyId: string | undefined;
  summary = $state.raw<ReceivedSharesSummary>();
  /** The companies and people by which the list can be narrowed. */
  facets = $state.raw<Facets>({ companies: [], users: [] });

  readonly list = new ServerList<ReceivedShare, ReceivedFilters>({
    name: 'received-shares',
    noFilters: { status: 'all', source_company_id: '', shared_by_id: '' },
    load: async ({ page, perPage, search, filters }, signal) => {
      const answer = await apiClient.call(listReceivedShares, {
        query: {
          company_id: this.companyId,
          page,
          limit: perPage,
          q: search.trim().slice(0, longestSearch) || undefined,
          status: filters.status === 'all' ? undefined : filters.status,
          source_company_id: filters.source_company_id || undefined,
          shared_by_id: filters.shared_by_id || undefined
        },
        signal
      });
      this.facets = answer.facets;
      return { rows: answer.items, total: answer.total };
    }
  });

  constructor(companyId?: string) {
    this.companyId = companyId;
  }

  async load() {
    await Promise.all([this.list.load(), this.#count()]);
  }

  /** Counts beside names are no reason for an error message. */
  async #count() {
    try {
      this.summary = await apiClient.call(getReceivedSummary, { query: { company_id: this.companyId } });
    } catch (error) {
      if (!isCancelled(error)) console.warn('Received documents could not be counted', error);
    }
  }

  /** Shows the document, which then is no longer new. */
  open(share: ReceivedShare) {
    documentPanels.open(toReceivedDocument(share));
    if (share.is_new) void this.#see(share);
  }

  async #see({ id }: ReceivedShare) {
    this.list.rows = this.list.rows.map((row) => (row.id === id ? { ...row, is_new: false } : row));
    try {
      await apiClient.call(seeReceivedShare, { params: { receivedId: id } });
      receivedNews.changes += 1;
      await this.#count();
    } catch (error) {
      console.warn('A received document stays new', error);
    }
  }

  async download({ id, document }: ReceivedShare) {
    const blob = await apiClient.call(getReceivedContent, {
      params: { receivedId: id },
      query: { download: true }
    });
    await saveToComputer(blob, document.name);
  }
}
