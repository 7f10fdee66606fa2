/*
 * Loads the document types of the open company, finds one by id and narrows them by a search.
 * While a load runs the types are empty, so those of another company aren't shown; before the
 * first load and after a failed one the page's own map is used. Loads are numbered, and only the
 * latest may write its answer or end the loading state.
 */
import { isAxiosError } from 'axios';
import { getDocumentTree } from '#contract/archive.ts';
import type { DocumentGroup } from '#contract/archive-types.ts';
import type { DocumentType } from '#contract/company.ts';
import { foldLetters } from '#domain/search-text.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';

/** The types that can be chosen, by the name of their group. */
export type TypeMap = Map<string, DocumentType[]>;

/** The company's types as they are now; until they are known, those that the page has. */
export class TypeTree {
  isLoading = $state(false);
  error = $state('');
  #loaded = $state.raw<TypeMap>();
  #companyId = '';
  #load = 0;
  readonly #known: () => TypeMap;
  readonly types = $derived.by<TypeMap>(() => this.#loaded ?? (this.isLoading ? new Map() : this.#known()));

  constructor(known: () => TypeMap) {
    this.#known = known;
  }

  find = (id: string | null) => [...this.types.values()].flat().find((type) => type.id === id);

  async load(force = false) {
    const companyId = coreApi.getCompanyID() ?? '';
    const isSame = companyId === this.#companyId;
    // Without a company nothing is asked. For the same company a running load isn't doubled even
    // with force, which only repeats a finished one. After a failure a plain call tries again.
    if (!companyId || (isSame && (this.isLoading || (!force && this.#loaded)))) return;
    const load = ++this.#load;
    this.#companyId = companyId;
    this.#loaded = undefined;
    this.isLoading = true;
    this.error = '';
    try {
      const { raw } = await apiClient.call(getDocumentTree, { params: { companyId } });
      if (load === this.#load) this.#loaded = toMap(raw);
    } catch (error) {
      if (load !== this.#load) return;
      console.error('[ArchiveModal] document groups failed to load:', error);
      this.error = reasonOf(error);
    } finally {
      if (load === this.#load) this.isLoading = false;
    }
  }
}

function reasonOf(error: unknown) {
  const answer = isAxiosError<{ error?: string } | undefined>(error) ? error.response?.data : undefined;
  // Empty texts are passed over: first the service's own words, then the error's message, then a
  // fixed key.
  return answer?.error || (error as Error).message || 'load_failed';
}

/** Groups may bear one name. */
function toMap(groups: DocumentGroup[]) {
  const types: TypeMap = new Map();
  for (const { name, subgroups } of groups) {
    // ArchiveWizard.chooseType reads the period as save_duration, so the field is renamed here.
    const own = subgroups.map(({ saving_duration, ...type }) => ({
      ...type,
      label: name,
      save_duration: saving_duration
    }));
    // Adds to what an earlier group of that name gave, where a plain set would replace it.
    types.set(name, [...(types.get(name) ?? []), ...own]);
  }
  return types;
}

/** A group that is searched for shows all of its types. */
export function narrowTypes(types: TypeMap, search: string): TypeMap {
  const term = foldLetters(search.trim());
  // "akt" finds the group "Akti" with both its types, "zalb" finds only "Žalbe" within it. An
  // empty search matches every group, yet groups without types still drop out.
  const found = [...types].map(([group, all]): [string, DocumentType[]] => [
    group,
    foldLetters(group).includes(term) ? all : all.filter(({ name }) => foldLetters(name).includes(term))
  ]);
  return new Map(found.filter(([, types]) => types.length > 0));
}
