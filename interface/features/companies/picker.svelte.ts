import { listCompanyAccess, type CompanyAccess } from '#contract/user.ts';
import { apiClient } from '#core/http.ts';
import { getIntlLocale } from '#core/language.svelte.ts';
import { foldLetters } from '#domain/search-text.ts';

/** The companies in which the user may work, as the picker shows them. */
export class CompanyPicker {
  accesses = $state.raw<CompanyAccess[]>([]);
  isAccountant = $state(false);
  /** Names of companies that nobody enters for now. */
  disabled = $state.raw<string[]>([]);
  loading = $state(true);
  loaded = $state(false);
  search = $state('');
  /** Companies that stand before all others, whatever their names: an accountant's own before his clients'. */
  readonly companyPriorityIds = $derived(
    new Set(this.isAccountant ? this.accesses.filter(isOwn).map(({ company_id }) => String(company_id)) : [])
  );

  readonly visible = $derived(sortCompanies(this.accesses, this.search, this.companyPriorityIds));

  async load(signal?: AbortSignal) {
    this.loading = true;
    this.loaded = false;
    try {
      const answer = await apiClient.call(listCompanyAccess, { signal });
      this.accesses = answer.accesses;
      this.isAccountant = answer.is_knjigovodja;
      this.disabled = answer.disabled;
      this.loaded = true;
    } finally {
      this.loading = false;
    }
  }

  find(companyId: string | null | undefined) {
    return this.accesses.find((access) => String(access.company_id) === String(companyId));
  }
}

const isOwn = ({ company_type }: CompanyAccess) => company_type !== 'accountant_client';

function sortCompanies(accesses: CompanyAccess[], search: string, priorityIds: ReadonlySet<string>) {
  const wanted = foldLetters(search);
  const nameOf = (access: CompanyAccess) => access.company_name ?? '';
  const isPrior = (access: CompanyAccess) => priorityIds.has(String(access.company_id));
  return accesses
    .filter((access) => !wanted || foldLetters(`${nameOf(access)} ${access.company_pib}`).includes(wanted))
    .sort(
      (a, b) => Number(isPrior(b)) - Number(isPrior(a)) || nameOf(a).localeCompare(nameOf(b), getIntlLocale())
    );
}
