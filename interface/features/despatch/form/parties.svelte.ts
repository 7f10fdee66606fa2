import type { CompanyData } from '#contract/company.ts';
import { searchPartners, type Partner } from '#contract/partners.ts';
import { emptyParty, type DespatchParty } from '#domain/despatch.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import {
  comparedFields,
  compareWithRegistry,
  PartnerSearch,
  rememberedBuyers,
  type BuyerEnrichment,
  type KnownBuyer,
  type RegisterBuyer,
  type TypedBuyer
} from '#features/partners/index.ts';
import { partyOf } from './record.ts';

type ComparedField = (typeof comparedFields)[number];
type Values = Partial<Record<ComparedField | 'jbkjs', string>>;

/** Where the registers' fields stand in a party. */
const partyFields = {
  firm_name: 'naziv_firme',
  mb: 'maticni_broj',
  address: 'adresa',
  city: 'grad',
  zip: 'postanski_broj'
} as const satisfies Record<ComparedField, keyof DespatchParty>;

/** What the public registers had to say about a party. */
export type PartyRegistryStatus =
  | { kind: 'not_in_nbs' | 'jbkjs_added' | 'budget_only' }
  | { kind: 'mismatch'; fields: ComparedField[]; diff: Values; current: Values }
  | { kind: 'updated'; fields: (ComparedField | 'jbkjs')[] };

/** What was written since the party was chosen stays: the registers are slow. */
function takeOver(party: DespatchParty, diff: Values, chosen = { ...party }) {
  const fields = comparedFields.filter(
    (field) => diff[field] && party[partyFields[field]] === chosen[partyFields[field]]
  );
  for (const field of fields) party[partyFields[field]] = diff[field]!;
  return fields;
}

/** The company itself. It is shown only where something about it is wrong. */
export class Sender {
  readonly party: DespatchParty = $state(emptyParty());
  status = $state.raw<PartyRegistryStatus>();
  #company: CompanyData | null = null;

  async fillSenderFromCompany() {
    this.#company = await coreApi.getCompanyData();
    const company = this.#company;
    if (!company) return;
    Object.assign(this.party, partyOf({ ...company, firm_name: company.name }));
    // The registers may take long, and nothing waits for them.
    void this.checkSenderRegistry(company);
  }

  async checkSenderRegistry(company: CompanyData) {
    this.status = undefined;
    const current = {
      firm_name: company.name,
      mb: company.mb ?? '',
      address: company.address ?? '',
      city: company.city ?? '',
      zip: company.zip ?? '',
      jbkjs: company.jbkjs ?? ''
    };
    const { diff, nbsMissed, budgetUser } = await compareWithRegistry(company.pib ?? '', current);
    if (nbsMissed) return void (this.status = { kind: 'not_in_nbs' });
    if (diff.jbkjs !== undefined) {
      this.party.jbkjs = diff.jbkjs;
      if (diff.jbkjs) return void (this.status = { kind: 'jbkjs_added' });
    }
    const fields = comparedFields.filter((field) => field in diff);
    if (fields.length > 0) this.status = { kind: 'mismatch', fields, diff, current };
    else if (budgetUser) this.status = { kind: 'budget_only' };
  }

  applySenderRegistry() {
    if (this.status?.kind !== 'mismatch') return;
    takeOver(this.party, this.status.diff);
    this.status = undefined;
    reportSuccess('despatch.senderSyncSuccess');
  }
}

/** A company that the form names: found among the partners or in the register, or typed in. */
export class ChosenParty {
  party: DespatchParty = $state(emptyParty());
  partners = $state.raw<Partner[]>([]);
  readonly partnerSearch = new PartnerSearch(undefined, (found) => (this.partners = found));
  /** "" while nobody is chosen, "new" for who isn't a partner. */
  chosenId = $state('');
  isEditing = $state(false);
  status = $state.raw<PartyRegistryStatus>();
  readonly state = $derived.by(() => {
    if (this.chosenId === '') return 'pick';
    return this.isEditing ? 'edit' : 'selected';
  });
  #chosen = emptyParty();
  /** What else of the form belongs to this company. */
  readonly #onchange: () => void;

  constructor(onchange: () => void = () => {}) {
    this.#onchange = onchange;
  }

  /** Nothing for who isn't a partner. */
  get partnerId() {
    return this.chosenId === 'new' ? undefined : this.chosenId || undefined;
  }

  select = (buyer: KnownBuyer) => {
    const partner = this.partners.find(({ id }) => id === buyer.id) ?? buyer;
    rememberedBuyers.rememberRecentPartner(partner);
    this.#choose(partner.id || 'new', partyOf({ ...partner, jbkjs: buyer.jbkjs || partner.jbkjs }));
  };

  selectExternal = (buyer: RegisterBuyer) => this.#choose('new', partyOf(buyer));

  enterManually = ({ name, pib }: TypedBuyer) => {
    this.#choose('new', { ...emptyParty(), naziv_firme: name, pib, endpoint_id: pib });
    this.isEditing = true;
  };

  /** Back to the search; nobody is chosen until somebody else is. */
  clear = () => this.#choose('', emptyParty());

  /** Takes over a stored party, and finds the partner whom it means. What else belongs to him is the caller's. */
  async restore(party: DespatchParty, signal?: AbortSignal) {
    this.#set(party.naziv_firme.trim() || party.pib.trim() ? 'new' : '', { ...party });
    const pib = party.pib.trim();
    if (!pib) return;
    const found = await apiClient
      .call(searchPartners, { query: { search: pib }, signal })
      .catch((): Partner[] => []);
    const partner = found.find((candidate) => candidate.pib.trim() === pib);
    const isSame = this.chosenId === 'new' && this.party.pib.trim() === pib;
    if (partner && isSame) this.chosenId = partner.id;
  }

  /** Takes over what the registers know better, unless the answer is about a former choice. */
  applyEnrichment = ({ partnerId, pib, diff, nbsMissed }: BuyerEnrichment) => {
    if (partnerId ? partnerId !== this.chosenId : pib !== this.party.pib) return;
    const fields: (ComparedField | 'jbkjs')[] = takeOver(this.party, diff, this.#chosen);
    if (diff.jbkjs !== undefined && this.party.jbkjs === this.#chosen.jbkjs) {
      this.party.jbkjs = diff.jbkjs;
      fields.push('jbkjs');
    }
    if (nbsMissed) this.status = { kind: 'not_in_nbs' };
    else if (fields.length > 0) this.status = { kind: 'updated', fields };
    else this.status = diff.budget_user ? { kind: 'budget_only' } : undefined;
  };

  #choose(id: string, party: DespatchParty) {
    this.#set(id, party);
    this.#onchange();
  }

  #set(id: string, party: DespatchParty) {
    this.chosenId = id;
    this.party = party;
    this.#chosen = { ...party };
    this.isEditing = false;
    this.status = undefined;
  }
}
