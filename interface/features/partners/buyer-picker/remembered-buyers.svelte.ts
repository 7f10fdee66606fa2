import { isSamePartner } from '#domain/partner-check.ts';
import { readOwn, writeOwn } from '#core/own-storage.ts';
import type { KnownBuyer } from './buyers.ts';

const mostRecent = 8;

/** The user's favourite and recent buyers in the active company, for every form that has a buyer. */
class RememberedBuyers {
  readonly favorites = $derived(read('favorite_partners'));
  readonly recent = $derived(read('recent_partners'));

  isFavorite = (buyer: KnownBuyer) => this.favorites.some((favorite) => isSamePartner(favorite, buyer));

  toggleFavouritePartner = (buyer: KnownBuyer) => {
    const others = withoutBuyer(this.favorites, buyer);
    const isKnown = others.length < this.favorites.length;
    writeOwn('favorite_partners', isKnown ? others : [snapshotOf(buyer), ...others]);
  };

  rememberRecentPartner = (buyer: KnownBuyer) => {
    const buyers = [snapshotOf(buyer), ...withoutBuyer(this.recent, buyer)];
    writeOwn('recent_partners', buyers.slice(0, mostRecent));
  };
}

export const rememberedBuyers = new RememberedBuyers();

const withoutBuyer = (buyers: KnownBuyer[], buyer: KnownBuyer) =>
  buyers.filter((other) => !isSamePartner(other, buyer));

const snapshotOf = (buyer: KnownBuyer): KnownBuyer => ({
  id: buyer.id,
  firm_name: buyer.firm_name,
  pib: buyer.pib,
  mb: buyer.mb,
  jbkjs: buyer.jbkjs ?? '',
  address: buyer.address,
  city: buyer.city,
  zip: buyer.zip,
  country: buyer.country ?? '',
  client_type: buyer.client_type,
  jmbg: buyer.jmbg,
  email: buyer.email ?? '',
  contact_person: buyer.contact_person ?? ''
});

function read(key: string) {
  const stored = readOwn(key);
  return Array.isArray(stored) ? (stored as KnownBuyer[]) : [];
}
