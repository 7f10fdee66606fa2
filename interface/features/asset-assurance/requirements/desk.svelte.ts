import type { Portfolio } from '#contract/asset-assurance.ts';
import type { Rulebook, saveRulebookDraft } from '#contract/assurance-rulebooks.ts';
import type { Body } from '#contract/endpoint.ts';
import { failureText, isCancelled, statusOf, type PlainMessageKey } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { assetAssuranceClient as client } from '../client.ts';
import { mapAssetAssuranceError } from '../failures.ts';
import {
  bringOver,
  checklistsOf,
  isComplete,
  keyOf,
  typed,
  written,
  type TypedRequirement
} from './checklist.ts';

type Form = { name: string; requirements: TypedRequirement[] };
type Draft = Omit<Body<typeof saveRulebookDraft>, 'operation_id'>;

/** The company's checklists, and the one of them that the user edits. */
export class ChecklistDesk {
  readonly #portfolioId: string;
  readonly #companyId: string;
  readonly #canManage: boolean;

  rulebooks = $state.raw<Rulebook[]>();
  portfolios = $state.raw<Portfolio[]>([]);
  isLoading = $state(true);
  error = $state('');
  hasNoPortfolios = $state(false);

  /** The open checklist; none while a new one isn't saved yet. */
  key = $state<string>();
  form = $state<Form>({ name: '', requirements: [] });
  isSaving = $state(false);
  fault = $state('');
  /** What is wrong in the table is marked there. */
  marksFaults = $state(false);
  /** What has happened last: it stands above the table until the next change. */
  news = $state<'applied' | 'broughtOver'>();

  /** As it was when the user began. */
  #read = $state.raw<Form>({ name: '', requirements: [] });
  readonly isChanged = $derived(stableStringify(this.form) !== stableStringify(this.#read));
  #saving = new Operation<Draft>();
  #applying = new Operation<{ id: string; revision: number }>();

  readonly checklists = $derived(checklistsOf(this.rulebooks ?? []));
  readonly open = $derived(this.checklists.find(({ key }) => key === this.key));
  readonly country = $derived(this.portfolios.find(({ id }) => id === this.#portfolioId)?.country_code ?? '');
  /** What is asked for already where the portfolio is, in whichever checklist. */
  readonly covered = $derived(
    new Set(
      this.checklists
        .map(({ draft, active }) => draft ?? active)
        .filter((version) => version?.country_code === this.country)
        .flatMap((version) => version?.rules.requirements ?? [])
        .map(keyOf)
    )
  );

  constructor({ companyId, portfolioId, canManage }: Place) {
    [this.#companyId, this.#portfolioId, this.#canManage] = [companyId, portfolioId, canManage];
  }

  async load(signal?: AbortSignal) {
    this.isLoading = true;
    await this.#ask(signal);
    if (signal?.aborted) return;
    this.isLoading = false;
    if (!this.rulebooks || this.isChanged) return;
    const fitting = (this.rulebooks ?? []).find(({ country_code: code }) => code === this.country);
    // A portfolio in a country of its own begins with a checklist of its own.
    this.show(fitting?.key ?? (this.country ? undefined : this.checklists[0]?.key));
  }

  /** Each of the two answers counts for itself: checklists can be edited while the portfolios aren't known. */
  async #ask(signal?: AbortSignal) {
    const of = { signal, companyId: this.#companyId };
    [this.error, this.hasNoPortfolios] = ['', false];
    const [rulebooks, portfolios] = await Promise.allSettled([client.rulebooks(of), client.portfolios(of)]);
    if (signal?.aborted) return;
    if (portfolios.status === 'fulfilled') this.portfolios = portfolios.value.items;
    else [this.portfolios, this.hasNoPortfolios] = [[], true];
    if (rulebooks.status === 'fulfilled') this.rulebooks = rulebooks.value.items;
    else if (!isCancelled(rulebooks.reason)) this.error = translate(mapAssetAssuranceError(rulebooks.reason));
  }

  /** Opens a checklist where its draft was left, else as it is applied. */
  show(key: string | undefined) {
    this.key = key;
    const version = this.open?.draft ?? this.open?.active;
    const requirements = (version?.rules.requirements ?? []).map(typed);
    this.#read = { name: version?.name ?? '', requirements };
    this.form = structuredClone(this.#read);
    [this.fault, this.marksFaults, this.news] = ['', false, undefined];
  }

  add(requirements: TypedRequirement[]) {
    const known = new Set(this.form.requirements.map(keyOf));
    this.form.requirements.push(...requirements.filter((one) => !known.has(keyOf(one))));
    this.form.name ||= translate('assetAssurance.requirements.firstName');
    this.fault = '';
  }

  remove(requirement: TypedRequirement) {
    this.form.requirements = this.form.requirements.filter((one) => keyOf(one) !== keyOf(requirement));
  }

  #findFault(): PlainMessageKey | undefined {
    const { name, requirements } = this.form;
    if (requirements.length === 0)
      return this.key
        ? 'assetAssurance.requirements.keepOne'
        : 'assetAssurance.requirements.selectionRequired';
    if (!name.trim() || !requirements.every(isComplete)) return 'assetAssurance.requirements.invalid';
  }

  save = async () => {
    if (this.isSaving || !this.#canManage) return false;
    const fault = this.#findFault();
    this.marksFaults = fault !== undefined;
    this.fault = fault ? translate(fault) : '';
    if (fault) return false;
    this.isSaving = true;
    this.news = undefined;
    try {
      await whileSaving(this.#saveDraft());
      return true;
    } catch (error) {
      await this.#explain(error);
      return false;
    } finally {
      this.isSaving = false;
    }
  };

  async #saveDraft() {
    const sent = $state.snapshot(this.form) as Form;
    const { draft, versions } = this.open ?? {};
    const saved = await this.#saving.send(
      {
        key: this.key,
        name: sent.name.trim(),
        country_code: this.open?.versions[0]?.country_code ?? this.country,
        requirements: sent.requirements.map(written),
        expected_revision: draft?.revision ?? 0,
        seen_id: versions?.[0]?.id
      },
      client.saveRulebookDraft
    );
    this.rulebooks = [saved, ...(this.rulebooks ?? []).filter(({ id }) => id !== saved.id)];
    [this.key, this.#read] = [saved.key, sent];
  }

  /** The draft holds from now on; what was changed since its last save goes along. */
  apply = async () => {
    if ((this.isChanged || !this.open?.draft) && !(await this.save())) return false;
    const { id, revision } = this.open!.draft!;
    this.isSaving = true;
    this.news = undefined;
    try {
      await this.#applying.send({ id, revision }, (draft, key) =>
        client.applyRulebook(draft.id, draft.revision, key)
      );
      await this.#ask();
      this.#renew();
      this.news = 'applied';
      return true;
    } catch (error) {
      await this.#explain(error);
      return false;
    } finally {
      this.isSaving = false;
    }
  };

  discard = async () => {
    await client.discardRulebook(this.open!.draft!.id);
    await this.#ask();
    this.show(this.open ? this.key : this.checklists[0]?.key);
  };

  /** The checklist as it is now, with all that the user has changed since he read it. */
  #renew() {
    const [own, read] = [$state.snapshot(this.form) as Form, this.#read];
    this.show(this.key);
    const latest = this.#read;
    this.form = {
      name: own.name === read.name ? latest.name : own.name,
      requirements: bringOver(read.requirements, own.requirements, latest.requirements)
    };
  }

  /** A colleague was quicker: his changes come into the user's, who then decides once more. */
  async #explain(error: unknown) {
    if (statusOf(error) !== 409) {
      this.fault = failureText(error);
      return;
    }
    await this.#ask();
    if (this.error) return;
    this.#renew();
    this.news = 'broughtOver';
  }
}

type Place = { companyId: string; portfolioId: string; canManage: boolean };
