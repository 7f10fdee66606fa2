import { isCancelled } from '#core/failures.ts';
import { createRequestScope } from '#core/request-scope.ts';
import {
  loadRegistryDetail,
  searchBusinessRegistry,
  type RegisterBuyer,
  type RegistryCompany
} from './company-register.ts';
import { checkPublicFundsUser, type PublicFundsUser } from './public-funds.ts';

export type FoundCompany = RegistryCompany & {
  isChecking: boolean;
  /** Known once the public-funds register has answered. */
  budgetUser?: PublicFundsUser;
};

/** A search in the company register; what it finds is then looked up in the public-funds register. */
export class CompanySearch {
  found = $state.raw<FoundCompany[]>([]);
  isSearching = $state(false);
  /** One of the register's plain words, else the failure's message. */
  fault = $state<string>();

  readonly #requests = createRequestScope();

  async search(query: Parameters<typeof searchBusinessRegistry>[0]) {
    const { signal, isCurrent } = this.#requests.begin();
    this.isSearching = true;
    this.fault = undefined;
    this.found = [];
    try {
      const companies = await searchBusinessRegistry(query, signal);
      if (!isCurrent()) return;
      this.found = companies.map((company) => ({ ...company, isChecking: true }));
      this.isSearching = false;
      await Promise.all(companies.map((company) => this.#check(company, signal, isCurrent)));
    } catch (error) {
      if (!isCurrent() || isCancelled(error)) return;
      this.fault = error instanceof Error ? error.message : String(error);
      this.isSearching = false;
    }
  }

  clear() {
    this.#requests.invalidate();
    this.found = [];
    this.isSearching = false;
    this.fault = undefined;
  }

  async #check({ pib, mb }: RegistryCompany, signal: AbortSignal, isCurrent: () => boolean) {
    // A company without an answer can be chosen all the same; its invoice form asks again.
    const budgetUser = await checkPublicFundsUser(pib, { signal }).catch(() => undefined);
    if (!isCurrent()) return;
    this.found = this.found.map((company) =>
      company.pib === pib && company.mb === mb ? { ...company, isChecking: false, budgetUser } : company
    );
  }
}

/** A found company with all that its own page and the public-funds register say, where these answer. */
export async function completeCompany({
  isChecking,
  budgetUser,
  ...company
}: FoundCompany): Promise<RegisterBuyer> {
  const [detail, user] = await Promise.all([
    loadRegistryDetail(company.mb).catch(() => undefined),
    isChecking ? checkPublicFundsUser(company.pib).catch(() => undefined) : budgetUser
  ]);
  return {
    ...company,
    firm_name: detail?.firm_name ?? company.firm_name,
    address: detail?.address || company.address,
    city: detail?.city || company.city || (detail?.opstina ?? ''),
    jbkjs: user?.jbkjs ?? '',
    country: 'RS'
  };
}
