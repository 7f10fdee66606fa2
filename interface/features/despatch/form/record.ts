import type { DespatchAddress, DespatchAdviceForm } from '#contract/despatch-advices.ts';
import type { Partner } from '#contract/partners.ts';
import { countryCodeOf } from '#domain/countries.ts';
import { emptyParty, type DespatchParty } from '#domain/despatch.ts';
import { localDay } from '#core/format.ts';

export const emptyAddress = (): DespatchAddress => ({
  ulica: '',
  broj: '',
  grad: '',
  postanski_broj: '',
  drzava: 'RS',
  okrug: '',
  region: '',
  napomena: ''
});

export const emptyExcise = () => ({
  vrsta_pakovanja: '',
  broj_dozvole: '',
  broj_pakovanja: '',
  oznaka_pakovanja: ''
});

export const newForm = (): DespatchAdviceForm => ({
  broj_otpremnice: '',
  datum_izdavanja: localDay(),
  tip_otpremnice: 'SALE',
  nacin_otpreme: 'OWN_VEHICLE',
  posiljalac: emptyParty(),
  primalac: emptyParty(),
  prevoznik: emptyParty(),
  preuzimanje: emptyAddress(),
  isporuka: emptyAddress(),
  stavke: [],
  napomena: '',
  reference_porudzbine: '',
  broj_prodajne_porudzbine: '',
  broj_ugovora: '',
  registarska_oznaka: '',
  stvarni_polazak_datum: '',
  stvarni_polazak_vreme: '',
  kraj_isporuke_datum: '',
  kraj_isporuke_vreme: '',
  akciza: emptyExcise()
});

type Firm = Partial<
  Pick<Partner, 'firm_name' | 'pib' | 'mb' | 'jbkjs' | 'address' | 'city' | 'zip' | 'country'>
>;

const countryOf = (country?: string) => countryCodeOf(country ?? '') ?? 'RS';

export const partyOf = (firm: Firm): DespatchParty => ({
  ...emptyParty(),
  naziv_firme: firm.firm_name ?? '',
  endpoint_id: firm.pib ?? '',
  pib: firm.pib ?? '',
  maticni_broj: firm.mb ?? '',
  jbkjs: firm.jbkjs ?? '',
  adresa: firm.address ?? '',
  grad: firm.city ?? '',
  postanski_broj: firm.zip ?? '',
  drzava: countryOf(firm.country)
});

export const seatOf = (party: DespatchParty): DespatchAddress => ({
  ...emptyAddress(),
  ulica: party.adresa,
  grad: party.grad,
  postanski_broj: party.postanski_broj,
  drzava: countryOf(party.drzava)
});

/** "Bulevar oslobođenja 12, 21000 Novi Sad", for choices and summaries. */
export const addressText = ({ ulica, broj, postanski_broj: zip, grad }: DespatchAddress) =>
  [[ulica, broj].filter(Boolean).join(' '), [zip, grad].filter(Boolean).join(' ')].filter(Boolean).join(', ');
