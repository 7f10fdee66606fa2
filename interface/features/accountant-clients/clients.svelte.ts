import { goto } from '$app/navigation';
import { getAccountantPortfolio, type AccountantClient } from '#contract/accountant.ts';
import { codeOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { getIntlLocale } from '#core/language.svelte.ts';
import { foldText } from '#domain/search-text.ts';

/** These pages are for accountant firms: whoever works in none, or no longer, goes on from the start. */
export async function forFirm<Answer>(answer: Promise<Answer>) {
  try {
    return await answer;
  } catch (error) {
    if (codeOf(error) === 'FORBIDDEN') await goto('/');
    throw error;
  }
}

/** The companies that an accountant firm works for. */
export class Clients {
  /** None until they are loaded. */
  all = $state.raw<AccountantClient[]>();
  searchText = $state('');

  readonly found = $derived.by(() => {
    const wanted = foldText(this.searchText);
    return (this.all ?? []).filter(({ name, pib }) => foldText(`${name} ${pib}`).includes(wanted));
  });

  load = async (_of?: unknown, signal?: AbortSignal) => {
    const { clients } = await forFirm(apiClient.call(getAccountantPortfolio, { signal }));
    this.all = clients.toSorted((one, other) => one.name.localeCompare(other.name, getIntlLocale()));
  };
}

/** Its home, from where the client's own pages open. */
export const clientAddress = ({ region, company_id: id }: Pick<AccountantClient, 'region' | 'company_id'>) =>
  `/${region}/company/${encodeURIComponent(id)}`;
