import type { Partner } from '#contract/partners.ts';
import { currentRegion } from '#core/addresses.ts';
import { reportError } from '#core/toasts.svelte.ts';
import {
  PartnerSearch,
  rememberedBuyers,
  type KnownBuyer,
  type TypedBuyer
} from '#features/partners/index.ts';
import { findMatchingPartner } from '../drafts/partner-match.ts';
import { isForeignCountry } from './abroad.ts';
import { foreignBuyerFields, type ForeignForm } from './form-record.ts';

const isForeignBuyer = ({ country }: { country?: string }) => isForeignCountry(country, currentRegion());

/** Who the invoice is for: chosen among the partners abroad, or typed in. */
export class ForeignBuyer {
  /** Those that were last searched for. */
  partners = $state.raw<Partner[]>([]);
  readonly partnerSearch = new PartnerSearch(
    currentRegion() === 'eu' ? undefined : true,
    (found) => (this.partners = found)
  );
  /** "" while nobody is chosen, "new" for who isn't a partner. */
  chosenId = $state('');
  isEditing = $state(false);

  readonly state = $derived.by(() => {
    if (this.chosenId === '') return 'pick';
    return this.chosenId === 'new' || this.isEditing ? 'edit' : 'selected';
  });
  readonly foreignPartners = $derived.by(() => this.partners.filter(isForeignBuyer));
  readonly recent = $derived.by(() => rememberedBuyers.recent.filter(isForeignBuyer));
  readonly favorites = $derived.by(() => rememberedBuyers.favorites.filter(isForeignBuyer));

  readonly #form: ForeignForm;
  /** What else of the form depends on the buyer. */
  readonly refresh: () => void;

  constructor(form: ForeignForm, refresh: () => void) {
    this.#form = form;
    this.refresh = refresh;
  }

  selectForeignBuyer = (buyer: KnownBuyer) => {
    if (!isForeignBuyer(buyer)) {
      reportError('invoices.foreignBuyerRequired');
      return;
    }
    const partner = this.partners.find(({ id }) => id === buyer.id);
    this.isEditing = false;
    this.chosenId = partner?.id ?? (buyer.id || 'new');
    this.#fillForeignBuyerFromPartner(partner ?? buyer);
    this.refresh();
  };

  enterBuyerManually = ({ name, pib }: TypedBuyer) => {
    this.chosenId = 'new';
    Object.assign(this.#form, foreignBuyerFields, { client_firm_name: name, client_pib: pib });
    this.refresh();
  };

  backToSearch = () => {
    this.chosenId = '';
    this.isEditing = false;
  };

  /** The buyer of a stored invoice may have become a partner, or be none any more. */
  recognise() {
    const { client_pib: pib, client_mb: mb, client_firm_name: buyerName } = this.#form;
    const partner = findMatchingPartner(this.foreignPartners, { pib, mb, buyerName });
    this.chosenId = partner?.id ?? (buyerName ? 'new' : '');
  }

  #fillForeignBuyerFromPartner(buyer: KnownBuyer) {
    Object.assign(this.#form, {
      client_firm_name: buyer.firm_name,
      client_address: buyer.address ?? '',
      client_city: buyer.city ?? '',
      client_zip: buyer.zip ?? '',
      client_pib: buyer.pib ?? '',
      client_mb: buyer.mb ?? '',
      client_email: buyer.email ?? '',
      client_type: buyer.client_type === 'individual' ? 'individual' : 'legal',
      client_country: buyer.country ?? ''
    } satisfies Partial<ForeignForm>);
    rememberedBuyers.rememberRecentPartner(buyer);
  }
}
