import { factsOf, placeOf, type Column, type DocumentContent, type Party } from './content.ts';
import { documentFormats } from './formats.ts';
import { documentWords } from './words.ts';

type PrintedPlace = { ulica: string; broj: string; grad: string; postanski_broj: string };
type PrintedParty = {
  naziv_firme: string;
  pib: string;
  maticni_broj?: string;
  adresa?: string;
  grad?: string;
  postanski_broj?: string;
};
type PrintedLine = {
  name: string;
  unit: string;
  quantity: string;
  accepted?: string;
  rejected?: string;
  SellersItemID?: string;
  BuyersItemID?: string;
  StandardItemID?: string;
  serial_number?: string;
  batch?: string;
  produced_on?: string;
  use_by?: string;
};

/** A dispatch advice, or the receipt advice that answers one, as it went through the exchange. */
export type PrintedDelivery = {
  kind: 'DESPATCH' | 'RECEIPT';
  number: string;
  issue_date: string;
  issuer: PrintedParty;
  partner: PrintedParty;
  items: PrintedLine[];
  note?: string;
  /** Of a receipt advice, the dispatch advice that it answers. */
  answers?: string;
  delivered_on?: string;
  /** Of a dispatch advice. */
  form?: {
    preuzimanje: PrintedPlace;
    isporuka: PrintedPlace;
    prevoznik: PrintedParty;
    registarska_oznaka: string;
    stvarni_polazak_datum: string;
    stvarni_polazak_vreme: string;
    broj_ugovora: string;
    reference_porudzbine: string;
    napomena: string;
    akciza?: Record<'vrsta_pakovanja' | 'broj_dozvole' | 'broj_pakovanja' | 'oznaka_pakovanja', string>;
  };
};

/** Both kinds are in Serbian, the language of the exchange. */
export function readDelivery(delivery: PrintedDelivery): DocumentContent {
  const { day, plainNumber } = documentFormats('sr');
  const { form, items } = delivery;
  const isReceipt = delivery.kind === 'RECEIPT';
  const words = {
    ...documentWords.sr,
    seller: isReceipt ? 'Primalac robe' : 'Pošiljalac',
    buyer: isReceipt ? 'Pošiljalac robe' : 'Primalac'
  };
  const quantity = (amount = '') => (amount ? plainNumber(Number(amount)) : '');
  const columns: (Column & { of: (line: PrintedLine, index: number) => string })[] = [
    { title: words.place, of: (_, index) => String(index + 1) },
    { title: words.item, isText: true, isName: true, of: ({ name }) => name },
    { title: words.unit, isText: true, of: ({ unit }) => unit },
    { title: isReceipt ? 'Otpremljeno' : 'Količina', of: (line) => quantity(line.quantity) },
    ...(isReceipt
      ? [
          { title: 'Primljeno', of: (line: PrintedLine) => quantity(line.accepted) },
          { title: 'Odbijeno', of: (line: PrintedLine) => quantity(line.rejected) }
        ]
      : [])
  ];
  const issuedOn = day(delivery.issue_date);
  return {
    words,
    title: isReceipt ? 'Prijemnica' : words.despatch,
    number: delivery.number,
    facts: factsOf([
      [words.issued, issuedOn],
      ['Otpremnica', delivery.answers],
      ['Datum prijema', delivery.delivered_on && day(delivery.delivered_on)],
      ['Polazak', form && `${day(form.stvarni_polazak_datum)} ${form.stvarni_polazak_vreme}`],
      ['Vozilo', form?.registarska_oznaka]
    ]),
    seller: partyOf(delivery.issuer, words),
    buyer: partyOf(delivery.partner, words),
    columns,
    lines: items.map((line, index) => ({
      cells: columns.map((column) => column.of(line, index)),
      details: factsOf([
        ['Šifra', line.SellersItemID],
        ['Šifra kupca', line.BuyersItemID],
        ['Standardna šifra', line.StandardItemID],
        ['Serijski broj', line.serial_number],
        ['Lot', line.batch],
        ['Proizvedeno', line.produced_on && day(line.produced_on)],
        ['Rok upotrebe', line.use_by && day(line.use_by)]
      ])
        .map(({ label, value }) => `${label}: ${value}`)
        .join(' · ')
    })),
    payment: [],
    taxGroups: [],
    sums: [],
    payableLabel: '',
    payable: '',
    remarks: factsOf([
      ['Mesto preuzimanja', form && addressOf(form.preuzimanje)],
      ['Mesto isporuke', form && addressOf(form.isporuka)],
      ['Prevoznik', form?.prevoznik.naziv_firme],
      ['Akcizna ambalaža', form?.akciza?.vrsta_pakovanja && Object.values(form.akciza).join(', ')],
      ['Ugovor', form?.broj_ugovora],
      ['Porudžbina', form?.reference_porudzbine],
      [words.note, delivery.note || form?.napomena]
    ]),
    author: '',
    issuedOn
  };
}

const partyOf = (party: PrintedParty, words: DocumentContent['words']): Party => ({
  name: party.naziv_firme,
  lines: [party.adresa ?? '', placeOf(party.postanski_broj, party.grad)].filter(Boolean),
  ids: factsOf([
    [words.taxId, party.pib],
    [words.registrationId, party.maticni_broj]
  ])
});

const addressOf = ({ ulica, broj, grad, postanski_broj: zip }: PrintedPlace) =>
  [`${ulica} ${broj}`.trim(), placeOf(zip, grad)].filter(Boolean).join(', ');
