import { isSamePartner } from '#domain/partner-check.ts';
import type { KnownBuyer } from './buyers.ts';

const mostRecent = 8;

/** The favourite and recent buyers of this installation, for every form that has a buyer. */
class RememberedBuyers {
  favorites = $state.raw(read('favorite_partners'));
  recent = $state.raw(read('recent_partners'));

  isFavorite = (buyer: KnownBuyer) => this.favorites.some((favorite) => isSamePartner(favorite, buyer));

  toggleFavouritePartner = (buyer: KnownBuyer) => {
    const others = withoutBuyer(this.favorites, buyer);
    this.favorites = others.length < this.favorites.length ? others : [snapshotOf(buyer), ...others];
    write('favorite_partners', this.favorites);
  };

  rememberRecentPartner = (buyer: KnownBuyer) => {
    this.recent = [snapshotOf(buyer), ...withoutBuyer(this.recent, buyer)].slice(0, mostRecent);
    write('recent_partners', this.recent);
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

function read(key: string): KnownBuyer[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '[]');
    return Array.isArray(stored) ? (stored as KnownBuyer[]) : [];
  } catch {
    return [];
  }
}

function write(key: string, buyers: KnownBuyer[]) {
  try {
    localStorage.setItem(key, JSON.stringify(buyers));
  } catch {
    // Full or forbidden storage: the lists live as long as the page.
  }
}
