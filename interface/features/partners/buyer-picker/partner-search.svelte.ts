import { RemoteSearch } from '#components/select/remote-search.svelte.ts';
import { searchPartners, type Partner } from '#contract/partners.ts';
import { apiClient } from '#core/http.ts';
import { rememberedBuyers } from './remembered-buyers.svelte.ts';

/** Finds the partners that a buyer picker offers: all of them, or only those at home or abroad. */
export class PartnerSearch extends RemoteSearch<Partner> {
  constructor(isAbroad?: boolean, onfound?: (partners: Partner[]) => void) {
    super({
      search: async (text, signal) => {
        if (text.trim()) return ask({ search: text.trim() }, signal);
        // What was remembered of a buyer may be older than his record.
        const remembered = [...rememberedBuyers.favorites, ...rememberedBuyers.recent];
        const ids = [...new Set(remembered.map(({ id }) => id))].filter(Boolean).slice(0, 50);
        return ids.length > 0 ? ask({ ids: ids.join(','), limit: 50 }, signal) : [];
      }
    });
    const ask = async (query: { search?: string; ids?: string; limit?: number }, signal: AbortSignal) => {
      const partners = await apiClient.call(searchPartners, {
        query: { ...query, is_abroad: isAbroad },
        signal
      });
      onfound?.(partners);
      return partners;
    };
  }
}
