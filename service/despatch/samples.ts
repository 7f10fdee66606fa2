import type { DespatchAddress, DespatchAdviceForm } from '#contract/despatch-advices.ts';
import { emptyParty, type DespatchDeed } from '#domain/despatch.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import { mlekara } from '../registers/outside-firms.ts';
import { answerDespatch, perform } from './deeds.ts';
import { sendDespatch, storeDraft } from './send.ts';
import { findAdvice, nextNumber, readContent } from './store.ts';

type Firm = {
  id?: string;
  name: string;
  pib: string;
  mb: string;
  address: string;
  city: string;
  zip: string;
};
type Line = [name: string, code: string, quantity: string, unit: string];

const tools: Line[] = [
  ['Brusilica ugaona 125 mm', 'BU-125', '6', 'H87'],
  ['Rezna ploča 125 × 1 mm', 'RP-125', '200', 'H87']
];
const sheets: Line[] = [
  ['Lim čelični 2 mm', 'LIM-2', '1240.5', 'KGM'],
  ['Profil L 40 × 40', 'PR-L40', '96', 'MTR']
];

/**
 * Goods on their way between the sample companies, one dispatch in each state. Added before the companies have people,
 * who would otherwise all be told of them today.
 */
export function addSampleDespatches(db: Database, companies: { sava: string; vrsac: string }, now: string) {
  const find = (id: string) => db.one<Firm>('SELECT * FROM companies WHERE id = :id', { id })!;
  const [sava, vrsac] = [find(companies.sava), find(companies.vrsac)];

  const send = (from: Firm, to: Firm, lines: Line[], daysAgo: number, deeds: DespatchDeed[] = []) => {
    const cause = { at: new Date(Date.parse(now) - daysAgo * dayLength).toISOString(), companyId: from.id };
    const form = formOf(db, from, to, lines, dayOf(cause.at));
    const id = sendDespatch(db, { companyId: from.id!, form, cause, exchange: undefined });
    for (const deed of deeds) {
      const key = String(findAdvice(db, from.id!, id).api_document_id);
      if (deed === 'start' || deed === 'storno') {
        perform(
          db,
          from.id!,
          { id: key, deed, time: cause.at },
          { ...cause, reason: 'Kupac je odložio isporuku' }
        );
      } else if (deed === 'receive') perform(db, to.id!, { id: key, deed }, { ...cause, companyId: to.id });
      else {
        const despatch = findAdvice(db, to.id!, key);
        const receipt = {
          despatchId: key,
          number: nextNumber(db, to.id!, 'RECEIPT', Number(dayOf(cause.at).slice(0, 4))),
          note: '',
          deliveredOn: dayOf(cause.at),
          accepted: readContent(despatch).items.map(({ id, quantity }) => ({ id, accepted: quantity })),
          exchange: undefined
        };
        const answer = answerDespatch(db, to.id!, receipt, { ...cause, companyId: to.id });
        if (deed === 'accept') {
          perform(db, from.id!, { id: String(answer.api_document_id), deed }, cause);
        }
      }
    }
  };

  send(sava, vrsac, tools, 24, ['start', 'receive', 'accept']);
  send(vrsac, sava, sheets, 17, ['start', 'receive', 'accept']);
  send(sava, mlekara, tools, 12, ['storno']);
  send(sava, vrsac, tools.slice(1), 6, ['start', 'receive', 'confirm']);
  send(vrsac, sava, sheets.slice(0, 1), 4, ['start', 'receive']);
  send(vrsac, sava, sheets, 1, ['start']);
  send(sava, vrsac, tools, 1);
  storeDraft(db, sava.id!, formOf(db, sava, vrsac, tools.slice(0, 1), dayOf(now)), { at: now });
}

function formOf(db: Database, from: Firm, to: Firm, lines: Line[], day: string): DespatchAdviceForm {
  return {
    broj_otpremnice: nextNumber(db, from.id!, 'DESPATCH', Number(day.slice(0, 4))),
    datum_izdavanja: day,
    tip_otpremnice: 'SALE',
    nacin_otpreme: 'OWN_VEHICLE',
    posiljalac: partyOf(from),
    primalac: partyOf(to),
    prevoznik: emptyParty(),
    preuzimanje: addressOf(from),
    isporuka: addressOf(to),
    stavke: lines.map(([name, code, quantity, unit], index) => ({
      id: `${index + 1}`,
      redni_broj: index + 1,
      naziv_artikla: name,
      sifra_artikla: code,
      kolicina: quantity,
      jedinica: unit,
      kupcev_id: '',
      standardni_id: '',
      serijski_broj: '',
      lot_broj: '',
      datum_proizvodnje: '',
      rok_upotrebe: ''
    })),
    napomena: '',
    reference_porudzbine: '',
    broj_prodajne_porudzbine: '',
    broj_ugovora: '',
    registarska_oznaka: 'NS-418-KL',
    stvarni_polazak_datum: day,
    stvarni_polazak_vreme: '07:30',
    kraj_isporuke_datum: day,
    kraj_isporuke_vreme: '13:00'
  };
}

const partyOf = (firm: Firm) => ({
  ...emptyParty(),
  naziv_firme: firm.name,
  endpoint_id: firm.pib,
  pib: firm.pib,
  maticni_broj: firm.mb,
  adresa: firm.address,
  grad: firm.city,
  postanski_broj: firm.zip
});

const addressOf = ({ address, city, zip }: Firm): DespatchAddress => ({
  ulica: address,
  broj: '',
  grad: city,
  postanski_broj: zip,
  drzava: 'RS',
  okrug: '',
  region: '',
  napomena: ''
});
