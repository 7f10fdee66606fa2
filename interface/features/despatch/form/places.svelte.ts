import {
  addSavedAddress,
  deleteSavedAddress,
  listSavedAddresses,
  type DespatchAddress,
  type SavedAddress
} from '#contract/despatch-advices.ts';
import type { Body } from '#contract/endpoint.ts';
import { countryCodeOf } from '#domain/countries.ts';
import type { DespatchParty } from '#domain/despatch.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { addressText, emptyAddress, seatOf } from './record.ts';

const addressFields = Object.keys(emptyAddress()) as (keyof DespatchAddress)[];
const plainAddress = (address: DespatchAddress) =>
  Object.fromEntries(addressFields.map((field) => [field, address[field]])) as DespatchAddress;

/** Where the goods start or arrive: at the company's seat, at an address that was kept, or elsewhere. */
export class Place {
  saved = $state.raw<SavedAddress[]>([]);
  /** "seat", "other", or the id of a kept address. */
  choice = $state('seat');
  typed = $state(emptyAddress());
  /** The name under which the address is being kept; absent while nobody keeps one. */
  label = $state<string>();

  readonly #of: () => { party: DespatchParty; partnerId: string | null | undefined };
  readonly #requests = createRequestScope();
  /** Until it is kept, an address tried again is the same one. */
  readonly #keeping = new Operation<Omit<Body<typeof addSavedAddress>, 'operation_id'>>();
  readonly seat = $derived.by(() => seatOf(this.#of().party));
  /** The kept address that is chosen. */
  readonly kept = $derived.by(() => this.saved.find(({ id }) => id === this.choice));
  readonly address = $derived.by((): DespatchAddress => {
    if (this.choice === 'seat') return this.seat;
    return this.kept ? plainAddress(this.kept) : $state.snapshot(this.typed);
  });

  readonly keep = new Action({
    label: 'common.save',
    icon: 'lucide:bookmark',
    success: 'addresses.saveSuccess',
    failed: 'addresses.errorSaving',
    run: async () => {
      const { partnerId } = this.#of();
      const place = {
        partner_id: partnerId ?? null,
        label: this.label!.trim(),
        ...this.address,
        drzava: countryCodeOf(this.address.drzava) ?? 'RS',
        is_default: this.saved.length === 0
      };
      const kept = await this.#keeping.send(place, (sent, operation_id) =>
        apiClient.call(addSavedAddress, { body: { ...sent, operation_id } })
      );
      this.label = undefined;
      await this.#load();
      if (this.saved.some(({ id }) => id === kept.id)) this.choice = kept.id;
    }
  });

  readonly forget = new Action<SavedAddress>({
    label: 'addresses.forget',
    icon: 'lucide:trash-2',
    question: (address) => ({
      title: translate('addresses.forgetQuestion', { values: { name: address.label } }),
      message: addressText(address),
      danger: true
    }),
    run: async ({ id }) => {
      await apiClient.call(deleteSavedAddress, { params: { addressId: id } });
      // This dispatch still goes there, until its writer says otherwise.
      if (this.choice === id) this.choose('other');
      this.saved = this.saved.filter((address) => address.id !== id);
    }
  });

  /** `partnerId` is null for the company's own places, and nothing where addresses can't be kept. */
  constructor(of: () => { party: DespatchParty; partnerId: string | null | undefined }) {
    this.#of = of;
  }

  get canKeep() {
    return this.#of().partnerId !== undefined;
  }

  /**
   * Forgets the places of whoever stood here before, so that no goods go to a former partner. Addresses are kept for
   * partners, and `party` ends when it is known which one this is.
   */
  async open(party?: Promise<unknown>) {
    this.#start(emptyAddress(), 'seat');
    await party;
    await this.#load();
    if (this.choice === 'seat') this.choice = this.saved.find(({ is_default }) => is_default)?.id ?? 'seat';
  }

  /** Takes over the address of a draft or template, as the choice that it was where that can be told. */
  async restore(address: DespatchAddress, party?: Promise<unknown>) {
    const text = addressText(address);
    const find = () => {
      if (!text || text === addressText(this.seat)) return 'seat';
      return this.saved.find((kept) => addressText(kept) === text)?.id ?? 'other';
    };
    this.#start({ ...address }, 'other');
    this.choice = find();
    await party;
    await this.#load();
    // The user may have chosen or written another one meanwhile.
    if (this.choice === 'other' && addressText(this.typed) === text) this.choice = find();
  }

  #start(typed: DespatchAddress, choice: string) {
    this.saved = [];
    this.label = undefined;
    this.typed = typed;
    this.choice = choice;
  }

  choose(choice: string) {
    // Whoever writes another address mostly changes a part of the one before.
    if (choice === 'other') this.typed = { ...this.address };
    this.choice = choice;
  }

  saveAddress() {
    if (!this.canKeep) return;
    if (!this.label?.trim()) return reportError('addresses.missingRequired');
    return this.keep.start();
  }

  async #load() {
    const { partnerId } = this.#of();
    const { signal, isCurrent } = this.#requests.begin();
    if (partnerId === undefined) return;
    const saved = await apiClient
      .call(listSavedAddresses, { query: { partner_id: partnerId ?? undefined }, signal })
      .catch(() => undefined);
    if (saved && isCurrent()) this.saved = saved;
  }
}
