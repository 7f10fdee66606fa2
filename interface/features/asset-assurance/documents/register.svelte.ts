import {
  documentStates,
  type DocumentRegisterItem,
  type DocumentRegisterState
} from '#contract/assurance-documents.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { readAllPages } from '#core/read-all-pages.ts';
import { portfolioAddresses } from '../addresses.ts';
import { assetAssuranceClient } from '../client.ts';

export type RegisterFilters = { state: '' | DocumentRegisterState; entityId: string; category: string };
const noFilters: RegisterFilters = { state: '', entityId: '', category: '' };
const countedStates = ['', 'linked', 'needs_review'] as const;
type Counts = Partial<Record<RegisterFilters['state'], number>>;

/** As many as one answer may hold, for a file of all that match. */
const perExport = 1000;

const withId = (item: DocumentRegisterItem) => ({ ...item, id: item.document_record_id });

/** What an address of the register asks for. */
export function readRegisterAddress(asked: Pick<URLSearchParams, 'get'>) {
  const filters: RegisterFilters = {
    state: documentStates.find((known) => known === asked.get('state')) ?? '',
    entityId: asked.get('entity_id') ?? '',
    category: asked.get('category') ?? ''
  };
  return {
    filters,
    search: asked.get('search') ?? '',
    page: Math.max(1, Math.trunc(Number(asked.get('page'))) || 1)
  };
}

/** The documents of one portfolio. */
export class DocumentRegister {
  readonly list: ServerList<DocumentRegisterItem & { id: string }, RegisterFilters>;
  /** How many there are of each state; a number that didn't come is missing. */
  counts = $state.raw<Counts>({});
  /** Rises with every page that was loaded. */
  revision = $state(0);
  #chosenId = $state('');

  readonly portfolioId: string;
  #counting?: AbortController;

  constructor(portfolioId: string, asked: Pick<URLSearchParams, 'get'>) {
    this.portfolioId = portfolioId;
    const { filters, search, page } = readRegisterAddress(asked);
    this.list = new ServerList({
      start: { search, page },
      noFilters,
      load: async (query, signal) => {
        const { items, total_items: total } = await assetAssuranceClient.documentRegister(portfolioId, {
          ...this.#asked(query),
          page: query.page,
          per_page: query.perPage,
          signal
        });
        if (!signal.aborted) {
          // Nobody should export, or decide, what he no longer sees.
          this.list.selection.keepOnly(items.map((item) => item.document_record_id));
          this.revision += 1;
        }
        return { rows: items.map(withId), total };
      }
    });
    this.list.filters = filters;
    this.list.searchText = search;
  }

  /** The document that is shown beside the list: the chosen one, else the first. */
  readonly active = $derived.by(() => {
    const { rows } = this.list;
    return rows.find(({ id }) => id === this.#chosenId) ?? rows[0];
  });

  activate = (id: string) => void (this.#chosenId = id);

  #asked({ search, filters }: { search: string; filters: RegisterFilters }) {
    return {
      state: filters.state,
      entity_id: filters.entityId || undefined,
      category: filters.category || undefined,
      search: search || undefined
    };
  }

  /** What the list shows, as an address. */
  addressWith(documentId: string) {
    const { filters, search, page } = this.list.query;
    return portfolioAddresses.documents(this.portfolioId, {
      ...this.#asked({ filters, search }),
      page: page > 1 ? String(page) : undefined,
      document: documentId
    });
  }

  /** What narrows the list besides the state, by which the tabs count. */
  get countKey() {
    const { filters, query } = this.list;
    return JSON.stringify([filters.entityId, filters.category, query.search]);
  }

  async count() {
    this.#counting?.abort();
    const { signal } = (this.#counting = new AbortController());
    const { filters, query } = this.list;
    const answers = await Promise.allSettled(
      countedStates.map((state) =>
        assetAssuranceClient.documentRegister(this.portfolioId, {
          ...this.#asked({ search: query.search, filters: { ...filters, state } }),
          page: 1,
          per_page: 1,
          signal
        })
      )
    );
    if (signal.aborted) return;
    this.counts = Object.fromEntries(
      answers.flatMap((answer, place) =>
        answer.status === 'fulfilled' ? [[countedStates[place], answer.value.total_items]] : []
      )
    ) as Counts;
  }

  /** After a change of a document, or where the discovery has moved on. */
  refresh = () => Promise.all([this.list.refresh(), this.count()]);

  stop() {
    this.#counting?.abort();
    this.list.stop();
  }

  /** The ticked documents, else all that match. */
  async collect(): Promise<DocumentRegisterItem[]> {
    const { rows, selection, query } = this.list;
    if (selection.count > 0) return rows.filter(({ id }) => selection.has(id));
    return readAllPages(async (page) => {
      const { items, total_items } = await assetAssuranceClient.documentRegister(this.portfolioId, {
        ...this.#asked(query),
        page,
        per_page: perExport
      });
      return { data: items.map(withId), total_items };
    });
  }
}
