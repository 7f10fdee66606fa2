import { countryCodeOf } from './countries.ts';
import { exact, isAbove, minus, readExact, zero, type Amount } from './money.ts';

export const despatchStatuses = [
  'Draft',
  'Paper',
  'Created',
  'Sent',
  'Received',
  'Delivered',
  'DeliveryConfirmed',
  'Fulfilled',
  'Accepted',
  'Rejected',
  'Cancelled'
] as const;
export type DespatchStatus = (typeof despatchStatuses)[number];
export type DespatchDocKind = 'DESPATCH' | 'RECEIPT';
export type DespatchDirection = 'OUT' | 'IN';

export const despatchKinds = ['SALE', 'TRANSFER', 'RETURN', 'PROCESSING', 'OTHER'] as const;
export const despatchWays = ['OWN_VEHICLE', 'RECEIVER_VEHICLE', 'CARRIER'] as const;
/** How tobacco products are packed. */
export const excisePackagingTypes = ['PAKLICA', 'BOKS', 'MASTERKEJS', 'PALETA'] as const;

/** What is asked of goods under excise besides the packaging itself. */
export const exciseFields = ['broj_dozvole', 'broj_pakovanja', 'oznaka_pakovanja'] as const;

type Standing = {
  doc_kind: DespatchDocKind;
  direction: DespatchDirection;
  status: string;
  transport_start_date?: string | null;
  receipt_id?: string | null;
};

export type DespatchDeed = 'start' | 'receive' | 'confirm' | 'accept' | 'reject' | 'storno';

/** What the company may do with the document now, the next step first. */
export function despatchDeeds(advice: Standing): DespatchDeed[] {
  const { doc_kind: kind, direction, status } = advice;
  if (kind === 'RECEIPT') return direction === 'IN' && status === 'Received' ? ['accept', 'reject'] : [];
  if (direction === 'IN') {
    if (status === 'Received') return ['receive'];
    return isWaitingForReceipt(advice) ? ['confirm'] : [];
  }
  if (status === 'Sent' && !advice.transport_start_date) return ['start', 'storno'];
  return ['Sent', 'Delivered', 'DeliveryConfirmed'].includes(status) ? ['storno'] : [];
}

const isWaitingForReceipt = ({ status, receipt_id: receipt }: Standing) =>
  (status === 'Delivered' || status === 'DeliveryConfirmed') && !receipt;

/** Whether the next step is the company's own. A storno never has to be. */
export const waitsForCompany = (advice: Standing) => (despatchDeeds(advice)[0] ?? 'storno') !== 'storno';

/** Whether the buyer has answered with a receipt advice on which the company hasn't decided yet. */
export const waitsForDecision = ({ doc_kind: kind, direction, status, receipt_id: receipt }: Standing) =>
  kind === 'DESPATCH' && direction === 'OUT' && status === 'DeliveryConfirmed' && Boolean(receipt);

/** Whether an accepted quantity can be true: nobody receives more than was sent, nor less than nothing. */
export function isReceivable(sent: Amount, accepted: Amount) {
  const amount = readExact(accepted);
  return amount !== undefined && amount.units >= 0n && !isAbove(amount, exact(sent));
}

/** On paper all that was ordered is delivered, unless the line says otherwise. */
export const deliveredQuantity = (line: { kolicina_trazena?: Amount; kolicina_isporucena?: Amount }) =>
  readExact(line.kolicina_isporucena) ? line.kolicina_isporucena : line.kolicina_trazena;

type PaperNote = {
  broj: string;
  datum: string;
  kupac: { naziv: string };
  items: { kolicina_trazena?: Amount; kolicina_isporucena?: Amount; cena?: Amount }[];
};

/** What keeps a note on paper from being stored, in words. Nothing may be delivered of a line, but not less than that. */
export function findPaperFault({ broj, datum, kupac, items }: PaperNote) {
  if (!broj.trim()) return 'Unesite broj otpremnice';
  if (!datum) return 'Unesite datum otpremnice';
  if (!kupac.naziv.trim()) return 'Izaberite kupca';
  if (items.length === 0) return 'Dodajte bar jednu stavku';
  const faulty = items.findIndex(
    (line) =>
      [line.kolicina_trazena, line.kolicina_isporucena, line.cena].some(isNoNumber) ||
      [line.kolicina_trazena, line.kolicina_isporucena].some((quantity) => isAbove(zero, exact(quantity)))
  );
  if (faulty >= 0) return `Proverite količine i cenu u ${faulty + 1}. stavci`;
}
const isNoNumber = (value: Amount) => String(value ?? '').trim() !== '' && !readExact(value);

export const rejectedQuantity = (sent: Amount, accepted: Amount) => minus(exact(sent), exact(accepted));

export type DespatchParty = {
  naziv_firme: string;
  endpoint_id: string;
  endpoint_scheme: string;
  pib: string;
  pib_scheme: string;
  maticni_broj: string;
  jbkjs: string;
  adresa: string;
  grad: string;
  postanski_broj: string;
  drzava: string;
};

/** The Serbian tax number, in the list of electronic address schemes. */
export const taxNumberScheme = '9948';

export const emptyParty = (): DespatchParty => ({
  naziv_firme: '',
  endpoint_id: '',
  endpoint_scheme: taxNumberScheme,
  pib: '',
  pib_scheme: taxNumberScheme,
  maticni_broj: '',
  jbkjs: '',
  adresa: '',
  grad: '',
  postanski_broj: '',
  drzava: 'RS'
});

/** Whether the exchange can tell who this is. Abroad there are other numbers than the Serbian ones. */
export function isPartyComplete(party: DespatchParty) {
  const country = countryCodeOf(party.drzava);
  const pib = party.pib.replace(/^RS/i, '').trim();
  const jbkjs = party.jbkjs.replace(/^JBKJS:/i, '').trim();
  if (!country || !party.naziv_firme.trim() || !party.adresa.trim() || !party.grad.trim() || !pib)
    return false;
  if (country === 'RS' && !(isNumberOf(pib, 9, 13) && isNumberOf(party.maticni_broj.trim(), 8, 13)))
    return false;
  if (party.endpoint_id && !party.endpoint_scheme) return false;
  if (!party.pib_scheme) return false;
  return !party.jbkjs || isNumberOf(jbkjs, 5);
}

const isNumberOf = (text: string, ...lengths: number[]) =>
  /^\d+$/.test(text) && lengths.includes(text.length);

/** Both ends on the company's own clock, as they were typed. Unknown ends can't contradict each other. */
export function arrivesBeforeDeparture(form: {
  stvarni_polazak_datum?: string;
  stvarni_polazak_vreme?: string;
  kraj_isporuke_datum?: string;
  kraj_isporuke_vreme?: string;
}) {
  const departure = [form.stvarni_polazak_datum, form.stvarni_polazak_vreme];
  const arrival = [form.kraj_isporuke_datum, form.kraj_isporuke_vreme];
  return [...departure, ...arrival].every(Boolean) && arrival.join('T') < departure.join('T');
}

/** Why a dispatch advice can't be sent yet: the field to mend, or nothing. */
export function findDespatchFault(form: DespatchFormFacts): string | undefined {
  if (!form.broj_otpremnice.trim()) return 'broj_otpremnice';
  if (!form.datum_izdavanja) return 'datum_izdavanja';
  if (!isPartyComplete(form.posiljalac)) return 'posiljalac';
  if (!isPartyComplete(form.primalac)) return 'primalac';
  if (form.nacin_otpreme === 'CARRIER' && !isPartyComplete(form.prevoznik)) return 'prevoznik';
  if (!isAddressComplete(form.preuzimanje)) return 'preuzimanje';
  if (!isAddressComplete(form.isporuka)) return 'isporuka';
  if (form.stavke.length === 0) return 'stavke';
  const faulty = form.stavke.findIndex(
    (line) => !line.naziv_artikla.trim() || !isAbove(exact(line.kolicina))
  );
  if (faulty >= 0) return `stavke.${faulty}`;
  const { akciza } = form;
  if (akciza?.vrsta_pakovanja) return exciseFields.find((field) => !akciza[field]?.trim());
}

type DespatchFormFacts = {
  broj_otpremnice: string;
  datum_izdavanja: string;
  nacin_otpreme: string;
  posiljalac: DespatchParty;
  primalac: DespatchParty;
  prevoznik: DespatchParty;
  preuzimanje: Address;
  isporuka: Address;
  stavke: { naziv_artikla: string; kolicina: Amount }[];
  akciza?: { vrsta_pakovanja?: string } & Partial<Record<(typeof exciseFields)[number], string>>;
};
type Address = { ulica: string; grad: string; drzava: string };

export const isAddressComplete = ({ ulica, grad, drzava }: Address) =>
  Boolean(ulica.trim() && grad.trim() && countryCodeOf(drzava));
