import { expect, test } from 'vitest';
import {
  acceptReceiptAdvice,
  addDespatchDraft,
  addPaperDespatch,
  changeDespatchDraft,
  cancelDespatchAdvice,
  createReceiptAdvice,
  getDespatchAdvice,
  getDespatchPdf,
  listDespatchAdvices,
  listReceiptAdvices,
  previewDespatchNumber,
  receiveDespatchAdvice,
  rejectReceiptAdvice,
  sendDespatchAdvice,
  startDespatchTransport,
  syncDespatchAdvices,
  type DespatchAdviceForm
} from '#contract/despatch-advices.ts';
import { emptyParty } from '#domain/despatch.ts';
import { useService } from '../core/service.double.ts';
import { orderBehaviour } from '../exchange/exchange.ts';

const { person, db, soon } = useService();

const partyOf = (companyId: string) => {
  const company = db().one<Record<string, string>>('SELECT * FROM companies WHERE id = :companyId', {
    companyId
  })!;
  return {
    ...emptyParty(),
    naziv_firme: company.name!,
    pib: company.pib!,
    endpoint_id: company.pib!,
    maticni_broj: company.mb!,
    adresa: company.address!,
    grad: company.city!,
    postanski_broj: company.zip!
  };
};
const place = {
  ulica: 'Bulevar oslobođenja',
  broj: '12',
  grad: 'Novi Sad',
  postanski_broj: '21000',
  drzava: 'RS',
  okrug: '',
  region: '',
  napomena: ''
};
const line = {
  id: 'a',
  redni_broj: 1,
  naziv_artikla: 'Cement 25 kg',
  sifra_artikla: 'C-25',
  kolicina: '40.5',
  jedinica: 'H87',
  kupcev_id: '',
  standardni_id: '',
  serijski_broj: '',
  lot_broj: '',
  datum_proizvodnje: '',
  rok_upotrebe: ''
} as const;

async function twoCompanies() {
  const sender = await person('milica.saric', 'Sava');
  const receiver = await person('vrsac.nabavka', 'Vršac');
  return { sender, receiver };
}

const formOf = (from: string, to: string, changes: Partial<DespatchAdviceForm> = {}): DespatchAdviceForm => ({
  broj_otpremnice: `T-${Math.random()}`,
  datum_izdavanja: '2026-05-10',
  tip_otpremnice: 'SALE',
  nacin_otpreme: 'OWN_VEHICLE',
  posiljalac: partyOf(from),
  primalac: partyOf(to),
  prevoznik: emptyParty(),
  preuzimanje: place,
  isporuka: place,
  stavke: [line],
  napomena: '',
  reference_porudzbine: '',
  broj_prodajne_porudzbine: '',
  broj_ugovora: '',
  registarska_oznaka: 'NS-123-AB',
  stvarni_polazak_datum: '2026-05-10',
  stvarni_polazak_vreme: '08:30',
  kraj_isporuke_datum: '',
  kraj_isporuke_vreme: '',
  ...changes
});

test('both companies see one truth from the sending to the accepted receipt', async () => {
  const { sender, receiver } = await twoCompanies();
  /** Nobody is told of what he has done himself. */
  const news = () =>
    Promise.all(
      [sender, receiver].map(async ({ call, companyId: company_id }) => {
        const period = { from_date: '2020-01-01', to_date: '2099-12-31' };
        return (await call(syncDespatchAdvices, { body: { ...period, company_id } })).changes;
      })
    );
  const [ours, theirNews] = await news();
  const sent = await sender.call(sendDespatchAdvice, {
    body: { form: formOf(sender.companyId, receiver.companyId), operation_id: 'road' }
  });
  expect(await news()).toEqual([ours, theirNews! + 1]);
  expect(sent).toMatchObject({ status: 'Sent', direction: 'OUT', lifecycle: { next_action: 'start' } });
  const id = sent.api_document_id!;
  const see = async () => {
    const [own, theirs] = await Promise.all(
      [sender, receiver].map(({ call }) => call(getDespatchAdvice, { params: { adviceId: id } }))
    );
    return [own!.data!, theirs!.data!] as const;
  };
  const statuses = async () => (await see()).map(({ status }) => status);
  expect(await statuses()).toEqual(['Sent', 'Received']);

  const at = { params: { adviceId: id } };
  const arrived = '2026-05-10T11:00:00+02:00';
  await sender.call(startDespatchTransport, { ...at, body: { start_time: '2026-05-10T08:30:00+02:00' } });
  for (const receive_time of ['2999-01-01T00:00:00Z', 'a quarter past eleven']) {
    expect(await receiver.call(receiveDespatchAdvice, { ...at, body: { receive_time } })).toMatchObject({
      code: 'NOT_RECEIVED_YET'
    });
  }
  await receiver.call(receiveDespatchAdvice, { ...at, body: { receive_time: arrived } });
  expect(await statuses()).toEqual(['Delivered', 'Delivered']);
  expect(await news()).toEqual([ours! + 1, theirNews]);
  // Often the receipt is confirmed only after the goods were unloaded.
  expect((await see()).map(({ received_at: arrival }) => arrival)).toEqual([arrived, arrived]);

  const [, theirs] = await see();
  const answer = (number: string, accepted: string) =>
    receiver.call(createReceiptAdvice, {
      body: {
        despatch_advice_id: theirs.id,
        receipt_advice_number: number,
        note: '',
        actual_delivery_date: '2026-05-10',
        items: [{ id: '1', accepted }]
      }
    });
  expect(await answer('P-1', '41')).toMatchObject({ code: 'RECEIPT_QUANTITY_INVALID' });
  const receipt = await answer('P-1', '40');
  expect(receipt).toMatchObject({ status: 'Sent', items: [{ accepted: '40', rejected: '0.5' }] });
  expect(await answer('P-2', '40')).toMatchObject({ code: 'DESPATCH_MOVED_ON' });
  expect(await statuses()).toEqual(['DeliveryConfirmed', 'DeliveryConfirmed']);
  const undecided = await sender.call(listDespatchAdvices, { query: { waiting: true } });
  expect(undecided.data.map(({ id }) => id)).toContain(sent.id);
  expect((await see()).map(({ receipt_id }) => typeof receipt_id)).toEqual(['string', 'string']);

  const own = { params: { adviceId: receipt.api_document_id! } };
  await sender.call(rejectReceiptAdvice, { ...own, body: { reason: 'Nedostaje pola vreće' } });
  expect(await statuses()).toEqual(['Delivered', 'Delivered']);
  expect((await see())[1].receipt_id).toBeNull();

  const second = await answer('P-2', '40.5');
  await sender.call(acceptReceiptAdvice, { params: { adviceId: second.api_document_id! }, body: {} });
  expect(await statuses()).toEqual(['Fulfilled', 'Fulfilled']);
  expect(await sender.call(cancelDespatchAdvice, { ...at, body: { reason: 'Kasno' } })).toMatchObject({
    code: 'DESPATCH_MOVED_ON'
  });
  const { data: incoming } = await sender.call(listReceiptAdvices, { headers: { dir: 'IN' } });
  expect(incoming.slice(-2).map(({ status }) => status)).toEqual(['Rejected', 'Accepted']);
});

test('goods that are taken back take their open receipt advice along', async () => {
  const { sender, receiver } = await twoCompanies();
  const { api_document_id: id } = await sender.call(sendDespatchAdvice, {
    body: { form: formOf(sender.companyId, receiver.companyId) }
  });
  const at = { params: { adviceId: id! } };
  await receiver.call(receiveDespatchAdvice, { ...at, body: { receive_time: '2026-05-10T11:00:00+02:00' } });
  const receipt = await receiver.call(createReceiptAdvice, {
    body: {
      despatch_advice_id: id!,
      receipt_advice_number: 'P-back',
      note: '',
      actual_delivery_date: '2026-05-10',
      items: [{ id: '1', accepted: 40.5 }]
    }
  });
  await sender.call(cancelDespatchAdvice, { ...at, body: { reason: 'Vraća se' } });
  const own = { params: { adviceId: receipt.api_document_id! } };
  expect(await sender.call(acceptReceiptAdvice, { ...own, body: {} })).toMatchObject({
    code: 'DESPATCH_MOVED_ON'
  });
  expect((await sender.call(getDespatchAdvice, at)).data).toMatchObject({ status: 'Cancelled' });
  expect((await receiver.call(getDespatchAdvice, own)).data).toMatchObject({ status: 'Cancelled' });
});

test('only the issuer cancels, and the partner hears of it', async () => {
  const { sender, receiver } = await twoCompanies();
  const sent = await sender.call(sendDespatchAdvice, {
    body: { form: formOf(sender.companyId, receiver.companyId) }
  });
  const cancel = { params: { adviceId: sent.api_document_id! }, body: { reason: 'Pogrešna roba' } };
  expect(await receiver.call(cancelDespatchAdvice, cancel)).toMatchObject({ code: 'DESPATCH_MOVED_ON' });
  expect(await sender.call(cancelDespatchAdvice, cancel)).toMatchObject({ status: 'Cancelled' });
  const { data } = await receiver.call(getDespatchAdvice, { params: cancel.params });
  expect(data).toMatchObject({ status: 'Cancelled', status_history: [{}, { reason: 'Pogrešna roba' }] });
});

test('what is sent twice or under a taken number exists once', async () => {
  const { sender, receiver } = await twoCompanies();
  const { next_despatch_number: number } = await sender.call(previewDespatchNumber, {
    body: { type: 'SALE' }
  });
  const form = formOf(sender.companyId, receiver.companyId, { broj_otpremnice: number });
  const { id: draft_id } = await sender.call(addDespatchDraft, { body: form });
  const order = { body: { form, draft_id, operation_id: 'twice' } };
  const [first, repeated] = [
    await sender.call(sendDespatchAdvice, order),
    await sender.call(sendDespatchAdvice, order)
  ];
  expect([first.id, repeated.id]).toEqual([draft_id, draft_id]);
  const refused = await sender.call(sendDespatchAdvice, { body: { form } });
  expect(refused).toMatchObject({ code: 'NUMBER_TAKEN' });
  expect((refused as never as { next_despatch_number: string }).next_despatch_number).not.toBe(number);

  const barCode = { ...form, broj_otpremnice: `${number.slice(0, -4)}10000000000000000` };
  expect(await sender.call(sendDespatchAdvice, { body: { form: barCode } })).toHaveProperty('id');
  const next = await sender.call(previewDespatchNumber, { body: { type: 'SALE' } });
  expect(next.next_despatch_number).toHaveLength(number.length);
  // Who typed it into a draft keeps it, and nobody else is offered the same.
  const typed = { ...form, broj_otpremnice: next.next_despatch_number };
  await sender.call(addDespatchDraft, { body: typed });
  const other = await sender.call(previewDespatchNumber, { body: { type: 'SALE' } });
  expect(other.next_despatch_number > next.next_despatch_number).toBe(true);
  await sender.call(addDespatchDraft, {
    body: { ...form, broj_otpremnice: other.next_despatch_number, is_number_offered: true }
  });
  expect(await sender.call(previewDespatchNumber, { body: { type: 'SALE' } })).toEqual(other);
});

test('a draft that a colleague has changed isn’t sent as it was before', async () => {
  const { sender, receiver } = await twoCompanies();
  const form = formOf(sender.companyId, receiver.companyId);
  const { id: draft_id, version } = await sender.call(addDespatchDraft, { body: form });
  await sender.call(changeDespatchDraft, { params: { draftId: draft_id }, body: form });
  const sent = await sender.call(sendDespatchAdvice, { body: { form, draft_id, version } });
  expect(sent).toMatchObject({ code: 'VERSION_CONFLICT' });
});

test('the list says when goods leave, also after a change', async () => {
  const { sender, receiver } = await twoCompanies();
  const form = { ...formOf(sender.companyId, receiver.companyId), stvarni_polazak_vreme: '07:30' };
  const { id } = await sender.call(addDespatchDraft, { body: form });
  const departure = async () => {
    const { data } = await sender.call(listDespatchAdvices);
    return data.find((advice) => advice.id === id)?.actual_despatch_time;
  };
  expect(await departure()).toBe('2026-05-10T07:30');
  await sender.call(changeDespatchDraft, {
    params: { draftId: id },
    body: { ...form, stvarni_polazak_vreme: '' }
  });
  expect(await departure()).toBe('2026-05-10');
});

test('a list that is longer than it shows counts all, and finds what waits among the rest', async () => {
  const { sender, receiver } = await twoCompanies();
  const form = { ...formOf(sender.companyId, receiver.companyId), datum_izdavanja: '2019-03-01' };
  const { id } = await sender.call(addDespatchDraft, { body: form });
  const before = await sender.call(listDespatchAdvices);
  const row = db().one('SELECT * FROM despatch_advices WHERE id = :id', { id })!;
  const [columns, values] = [Object.keys(row), { ...row, status: 'Paper', issue_date: '2019-03-02' }];
  db().transaction(() => {
    for (let number = 0; number < 2000; number += 1)
      db().run(
        `INSERT INTO despatch_advices (${columns.join()}) VALUES (${columns.map((name) => `:${name}`).join()})`,
        { ...values, id: `paper-${number}`, number: `P-${number}` }
      );
  });
  const { data, total, waiting } = await sender.call(listDespatchAdvices);
  expect([data.length, total - before.total, waiting]).toEqual([2000, 2000, before.waiting]);
  expect(data.some((advice) => advice.id === id)).toBe(false);
  const rest = await sender.call(listDespatchAdvices, { query: { waiting: true } });
  expect(rest.data.length).toBe(waiting);
  expect(rest.data[0]!.id).toBe(id);
});

test('goods move between two warehouses of one company', async () => {
  const { call, companyId } = await person('milica.saric', 'Sava');
  const inList = async (
    endpoint: typeof listDespatchAdvices | typeof listReceiptAdvices,
    dir: string,
    number: string
  ) => {
    const { data } = await call(endpoint, { headers: { dir } });
    return data.find(({ external_id }) => external_id === number)!;
  };
  const form = formOf(companyId, companyId, { broj_otpremnice: 'M-1', tip_otpremnice: 'TRANSFER' });
  const sent = await call(sendDespatchAdvice, { body: { form } });
  const arriving = await inList(listDespatchAdvices, 'IN', 'M-1');
  await call(receiveDespatchAdvice, {
    params: { adviceId: arriving.id },
    body: { receive_time: '2026-05-10T11:00:00+02:00' }
  });
  await call(createReceiptAdvice, {
    body: {
      despatch_advice_id: arriving.id,
      receipt_advice_number: 'MP-1',
      note: '',
      actual_delivery_date: '2026-05-10',
      items: [{ id: '1', accepted: 40.5 }]
    }
  });
  const receipt = await inList(listReceiptAdvices, 'IN', 'MP-1');
  expect((await inList(listDespatchAdvices, 'OUT', 'M-1')).receipt_id).toBe(receipt.id);
  await call(acceptReceiptAdvice, { params: { adviceId: receipt.id }, body: {} });
  const { data } = await call(getDespatchAdvice, { params: { adviceId: sent.id } });
  expect(data).toMatchObject({ direction: 'OUT', status: 'Fulfilled' });
});

test('nobody sends in the name of another company', async () => {
  const { sender, receiver } = await twoCompanies();
  const form = formOf(receiver.companyId, sender.companyId);
  expect(await sender.call(sendDespatchAdvice, { body: { form } })).toMatchObject({ field: 'posiljalac' });
});

test.each([
  ['a receiver without tax number', { primalac: { ...emptyParty(), naziv_firme: 'Neko' } }, 'primalac'],
  ['a line without quantity', { stavke: [{ ...line, kolicina: 0 }] }, 'stavke.0'],
  [
    'tobacco without its licence',
    { akciza: { vrsta_pakovanja: 'BOKS', broj_dozvole: '', broj_pakovanja: '1', oznaka_pakovanja: 'x' } },
    'broj_dozvole'
  ]
])('%s is refused with its field', async (_case, changes, field) => {
  const { sender, receiver } = await twoCompanies();
  const form = formOf(sender.companyId, receiver.companyId, changes);
  expect(await sender.call(sendDespatchAdvice, { body: { form } })).toMatchObject({
    code: 'DESPATCH_INCOMPLETE',
    field
  });
});

test('a lost answer of the exchange comes later, a refusal leaves nothing behind', async () => {
  const { sender, receiver } = await twoCompanies();
  const send = () =>
    sender.call(sendDespatchAdvice, { body: { form: formOf(sender.companyId, receiver.companyId) } });
  orderBehaviour(db(), { kind: 'refuse', reason: 'Nepoznat primalac' });
  const count = () => db().one<{ count: number }>('SELECT COUNT(*) AS count FROM despatch_advices')!.count;
  const before = count();
  expect(await send()).toMatchObject({ code: 'EXCHANGE_REFUSED', error: 'Nepoznat primalac' });
  expect(count()).toBe(before);

  orderBehaviour(db(), { kind: 'lose-answer' });
  const { id, status } = await send();
  expect(status).toBe('Created');
  await soon(async () => {
    const { data } = await sender.call(getDespatchAdvice, { params: { adviceId: id } });
    expect(data?.status).toBe('Sent');
  });
});

test('strangers neither see nor move a document', async () => {
  const { sender, receiver } = await twoCompanies();
  const sent = await sender.call(sendDespatchAdvice, {
    body: { form: formOf(sender.companyId, receiver.companyId) }
  });
  const stranger = await person('ana.kovac', 'Bilans');
  const path = `/document/despatch-advice/otpremnica`;
  expect((await stranger.send('GET', `${path}/${sent.api_document_id}`)).status).toBe(404);
  const own = await receiver.send('GET', `${path}/${sent.id}`);
  expect(own.status).toBe(404);
});

test('both kinds and notes on paper are drawn as PDF', async () => {
  const { sender, receiver } = await twoCompanies();
  const sent = await sender.call(sendDespatchAdvice, {
    body: { form: formOf(sender.companyId, receiver.companyId) }
  });
  const note = {
    broj: '77',
    datum: '2026-05-10',
    kupac: { naziv: 'Pekara Zora' },
    napomena: '',
    items: [
      {
        sifra: '',
        naziv: 'Brašno',
        jm: 'kg',
        kolicina_trazena: '5',
        kolicina_isporucena: '',
        cena: '',
        iznos: ''
      }
    ]
  };
  expect(await sender.call(addPaperDespatch, { body: { ...note, items: [] } })).toEqual({
    error: 'Dodajte bar jednu stavku'
  });
  const paper = await sender.call(addPaperDespatch, { body: note });
  const { data: stored } = await sender.call(getDespatchAdvice, { params: { adviceId: paper.id! } });
  expect(stored?.items).toMatchObject([{ name: 'Brašno', quantity: '5' }]);
  for (const id of [sent.api_document_id!, paper.id!]) {
    const pdf = await sender.call(getDespatchPdf, { query: { document_id: id, document_type: 'despatch' } });
    expect(String(pdf).slice(0, 5)).toBe('%PDF-');
  }
  // On paper a buyer may have a name alone.
  const { data, total } = await sender.call(listDespatchAdvices, { query: { partner_name: 'Pekara Zora' } });
  expect([total, ...data.map(({ status }) => status)]).toEqual([1, 'Paper']);
  expect((await sender.call(listReceiptAdvices)).data).toEqual(expect.any(Array));
});
