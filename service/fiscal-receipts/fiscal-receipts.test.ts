import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import {
  getFiscalReceipt,
  listFiscalReceipts,
  listFiscalVendors,
  listWarranties,
  setFiscalReceiptNote,
  setFiscalReceiptWarranty,
  summariseFiscalReceipts,
  type FiscalReceiptDetail
} from '#contract/fiscal-receipts.ts';
import { moneyText, sumOf } from '#domain/money.ts';
import { startJob } from '../core/jobs.ts';
import { useService } from '../core/service.double.ts';
import { drawCode } from './photo.double.ts';
import { readReceiptFile } from './reading.ts';
import { printReceipt } from './samples.ts';
import { writeVerificationAddress } from './verification.ts';
import { sumsBy } from './sums.ts';
import { warrantyEnd } from './warranties.ts';

const { db, person, jobsDone } = useService();

const shop = {
  tin: '106931844',
  name: 'Гвожђара Чекић ПР',
  address: ['Продавница 2', 'Цара Душана 62', 'Земун'],
  cashier: 'Марина П.',
  device: 'TEST2M4P'
};
const printed = (count: number, buyer?: string) =>
  printReceipt({
    shop,
    goods: [
      ['Ударна бушилица 850 W са кофером и прибором', 1_299_000],
      ['Ексери /кг', 35_990, 0.35]
    ],
    buyer,
    at: '2026-06-16T12:22:07.000Z',
    count
  });

type Milica = Awaited<ReturnType<typeof person>>;
type Added = { receipt: FiscalReceiptDetail; is_new: boolean; code?: string };

async function upload({ send }: Milica, content: string | Uint8Array, name = 'racun.txt') {
  const form = new FormData();
  form.append('file', new Blob([content as BlobPart]), name);
  const { body } = await send('POST', '/fiscal-receipts/upload', form);
  return body as Added;
}

test('a printed receipt is read once, and its items add up', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { receipt, is_new: isNew } = await upload(milica, printed(501, '10:108734526'));
  expect(isNew).toBe(true);
  expect(receipt).toMatchObject({
    vendor_name: 'Gvožđara Čekić PR',
    vendor_tin: '106931844',
    location_name: 'Prodavnica 2',
    address: 'Cara Dušana 62, Zemun',
    cashier: 'Marina P.',
    buyer_tin: '108734526',
    is_valid: true,
    purpose: 'business',
    pfr_number: 'TEST2M4P-TEST2M4P-501',
    issued_at: '2026-06-16T12:22:07.000Z',
    total_amount: '13115.97',
    adds_up: true,
    payments: [{ paymentType: 'Platna kartica', amount: '13115.97' }],
    items: [
      { name: 'Udarna bušilica 850 W sa koferom i priborom', vat_label: 'Ђ', total: 12_990 },
      { name: 'Ekseri /kg', quantity: 0.35, unit_price: 359.9, total: 125.97 }
    ]
  });
  const again = await upload(milica, `${printed(501)}\n`, 'isti.txt');
  expect(again).toMatchObject({ is_new: false, receipt: { id: receipt.id, buyer_tin: '108734526' } });
});

test('the code of a photo is enough, and another receipt of the shop names it', async () => {
  const milica = await person('milica.saric', 'Sava');
  await upload(milica, printed(601));
  const address = writeVerificationAddress({
    pfr_number: 'TEST2M4P-TEST2M4P-602',
    total_amount: -249_990,
    issued_at: '2026-06-30T22:30:00.000Z',
    buyer_raw: '10:101134702'
  });
  const code = await drawCode(address, 700);
  const photo = await sharp({ create: { width: 1600, height: 1200, channels: 3, background: '#d8d2c6' } })
    .composite([{ input: code, left: 500, top: 200 }])
    .rotate(12, { background: '#888' })
    .jpeg()
    .toBuffer();
  const { receipt } = await upload(milica, photo, 'IMG_1.jpg');
  expect(receipt).toMatchObject({
    pfr_number: 'TEST2M4P-TEST2M4P-602',
    total_amount: '-2499.90',
    vendor_name: 'Gvožđara Čekić PR',
    is_valid: false,
    buyer_tin: '101134702',
    verification_url: address,
    has_picture: true
  });
  await jobsDone();
  const params = { receiptId: receipt.id };
  expect(await milica.call(getFiscalReceipt, { params })).toMatchObject({ is_pending: false });
  // Half past midnight in Belgrade is July.
  const july = await milica.call(listFiscalReceipts, {
    query: { date_from: '2026-07-01', date_to: '2026-08-01', q: 'test2m4p' }
  });
  expect(july.data.receipts.map(({ id }) => id)).toEqual([receipt.id]);
  const picture = await milica.send('GET', `/fiscal-receipts/${receipt.id}/picture`);
  expect(picture.headers.get('content-type')).toBe('image/jpeg');
});

test('a scanned PDF is read by its code, and one with a password says so', async () => {
  const milica = await person('milica.saric', 'Sava');
  const address = writeVerificationAddress({
    pfr_number: 'SCAN2M4P-SCAN2M4P-7',
    total_amount: 120_050,
    issued_at: '2026-05-04T09:00:00.000Z',
    buyer_raw: ''
  });
  const code = await drawCode(address, 600);
  const scan = await PDFDocument.create();
  scan.addPage([420, 600]).drawImage(await scan.embedPng(code), { x: 60, y: 120, width: 300, height: 300 });
  const { receipt } = await upload(milica, await scan.save(), 'sken.pdf');
  expect(receipt).toMatchObject({
    total_amount: '1200.50',
    has_picture: true,
    is_valid: false,
    buyer_raw: ''
  });

  // Where no program recognises words, the code is enough.
  vi.stubEnv('PATH', '');
  expect(await readReceiptFile(await scan.save())).toMatchObject({ codes: [address], facts: undefined });
  vi.unstubAllEnvs();

  scan.encrypt({ userPassword: 'tajna', ownerPassword: 'tajna' });
  expect(await upload(milica, await scan.save(), 'sken.pdf')).toMatchObject({ code: 'FILE_ENCRYPTED' });
});

test.each([
  ['words', 'Kupio sam bušilicu', 'RECEIPT_UNREADABLE'],
  ['a broken record', '{"journal": ', 'RECEIPT_UNREADABLE'],
  ['a broken photo', Buffer.from('\xff\xd8\xff rest', 'latin1'), 'RECEIPT_UNREADABLE'],
  ['a broken photo of a phone', Buffer.from('\0\0\0\x18ftypheic rest', 'latin1'), 'RECEIPT_UNREADABLE'],
  ['a proforma', `${printed(701)}\nОВО НИЈЕ ФИСКАЛНИ РАЧУН`, 'NOT_FISCAL'],
  ['far too much', new Uint8Array(26 * 1024 * 1024), 'FILE_TOO_LARGE']
])('%s is refused', async (_what, content, code) => {
  expect(await upload(await person('milica.saric', 'Sava'), content)).toMatchObject({ code });
});

test('the record of a fiscal device is read, whatever its fields are called', async () => {
  const record = {
    invoiceRequest: {
      buyerId: '108734526',
      items: [{ name: 'Toner', quantity: 2, unitPrice: 100.1, labels: ['Ђ'], totalAmount: 200.2 }],
      payment: [{ paymentType: 'Gotovina', amount: 200.2 }]
    },
    invoiceResult: {
      invoiceNumber: 'AAAA1111-BBBB2222-9',
      totalAmount: 200.2,
      sdcTime: '2026-05-01T10:00:00Z'
    },
    taxPayer: { businessName: 'Књижара Чигра', tin: '107340025' }
  };
  const { receipt } = await upload(await person('milica.saric', 'Sava'), JSON.stringify(record), 'r.json');
  expect(receipt).toMatchObject({
    vendor_name: 'Knjižara Čigra',
    is_valid: true,
    total_amount: '200.20',
    adds_up: true,
    item_names: ['Toner'],
    ai_category: 'office'
  });

  // Its kinds stand beside a total without a sign.
  const like = (number: string, kinds: Record<string, unknown>) => ({
    ...record,
    invoiceRequest: { ...record.invoiceRequest, ...kinds },
    invoiceResult: { ...record.invoiceResult, invoiceNumber: number }
  });
  const send = async (content: unknown) =>
    upload(await person('milica.saric', 'Sava'), JSON.stringify(content), 'r.json');
  const refund = like('AAAA1111-BBBB2222-10', { transactionType: 'Refund', invoiceType: 'Normal' });
  expect((await send(refund)).receipt).toMatchObject({ total_amount: '-200.20', adds_up: true });
  expect(await send(like('AAAA1111-BBBB2222-11', { invoiceType: 3 }))).toMatchObject({ code: 'NOT_FISCAL' });
});

test('a warranty lasts to its day, reminds once, and needs its years', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { receipt } = await upload(milica, printed(801));
  const params = { receiptId: receipt.id };
  const mark = (is_warranty: boolean, warranty_years: number | null) =>
    milica.call(setFiscalReceiptWarranty, { params, body: { is_warranty, warranty_years } });
  expect(await mark(true, null)).toMatchObject({ is_warranty: true, warranty_until: null });
  const before = (await milica.call(listWarranties)).groups.active.count;
  expect(await mark(true, 2)).toMatchObject({ warranty_until: '2028-06-16' });
  expect((await milica.call(listWarranties)).groups.active.count).toBe(before + 1);
  expect(warrantyEnd('2024-02-29', 1)).toBe('2025-02-28');

  const told = () =>
    db().all<{ text_values: string }>(
      "SELECT text_values FROM notifications WHERE subject LIKE :id AND user_id = (SELECT id FROM users WHERE username = 'milica.saric')",
      { id: `%${receipt.id}%` }
    );
  const at = (day: string) => `${day}T07:00:00.000Z`;
  const remindAt = (since: string, until: string) => {
    startJob(db(), 'WARRANTY_REMINDERS', {}, { since: at(since), until: at(until) });
    return jobsDone();
  };
  await remindAt('2028-06-07', '2028-06-08');
  expect(told()).toEqual([]);
  await remindAt('2028-06-08', '2028-06-10');
  await remindAt('2028-06-10', '2028-06-11');
  expect(told()).toEqual([{ text_values: '{"days":6}' }]);
  expect(await mark(false, 2)).toMatchObject({ is_warranty: false, warranty_until: null, warranty_years: 2 });
});

test('a note isn’t written over a colleague’s, and its words find the receipt', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const { data } = await call(listFiscalReceipts, { query: { limit: 1 } });
  const params = { receiptId: data.receipts[0]!.id };
  const { version } = await call(getFiscalReceipt, { params });
  const write = (note: string) => call(setFiscalReceiptNote, { params, body: { note, version } });
  expect(await write('Poklon za Žarka')).toMatchObject({ version: version + 1 });
  expect(await write('Kancelarija')).toMatchObject({ code: 'VERSION_CONFLICT' });
  const found = await call(listFiscalReceipts, { query: { q: 'zarka poklon' } });
  expect(found.data.receipts.map(({ id, note }) => [id, note])).toEqual([
    [params.receiptId, 'Poklon za Žarka']
  ]);
});

test('lists, sums and filters agree, and other companies see nothing', async () => {
  const milica = await person('milica.saric', 'Sava');
  const { data } = await milica.call(listFiscalReceipts, {
    query: { valid_only: true, limit: 200, sort: 'total_amount' }
  });
  expect(data.total).toBeGreaterThan(50);
  expect(data.receipts.every((receipt) => receipt.is_valid)).toBe(true);
  if (data.total <= 200) {
    expect(data.sums).toEqual([
      { currency: 'RSD', amount: moneyText(sumOf(data.receipts.map(({ total_amount: amount }) => amount))) }
    ]);
  }
  const summary = await milica.call(summariseFiscalReceipts, { query: {} });
  const { business, mixed, personal, unclassified } = summary.by_deductible;
  const all = await milica.call(listFiscalReceipts, { query: { limit: 1 } });
  expect(moneyText(sumOf([business, mixed, personal, unclassified]))).toBe(all.data.sums[0]!.amount);
  expect(summary.count).toBe(all.data.total);
  const { vendors } = await milica.call(listFiscalVendors);
  expect(vendors.reduce((sum, { count }) => sum + count, 0)).toBeLessThanOrEqual(all.data.total);

  const stranger = await person('petar.ilic', 'Vršac').catch(() => person('vrsac.prodaja', 'Vršac'));
  const params = { receiptId: data.receipts[0]!.id };
  expect(await stranger.call(setFiscalReceiptNote, { params, body: { note: 'x' } })).toHaveProperty('code');
});

test.each([
  ['all time', {}],
  ['a year', { date_from: '2026-01-01', date_to: '2027-01-01' }],
  ['months over the turn of a year', { date_from: '2025-11-01', date_to: '2026-04-01' }],
  ['years with days around them', { date_from: '2024-12-17', date_to: '2027-02-09' }],
  ['days within one month', { date_from: '2026-06-03', date_to: '2026-06-21' }],
  ['no day at all', { date_from: '2026-06-03', date_to: '2026-06-03' }]
] as [string, { date_from?: string; date_to?: string }][])(
  'kept sums are those of the receipts: %s',
  async (_period, period) => {
    const { companyId } = await person('milica.saric', 'Sava');
    // Receipts change and go, and take their sums along.
    const some = 'id IN (SELECT id FROM fiscal_receipts WHERE company_id = :companyId ORDER BY id LIMIT 1)';
    db().run(`UPDATE fiscal_receipts SET purpose = 'mixed', total_amount = total_amount + 7 WHERE ${some}`, {
      companyId
    });
    db().run(`DELETE FROM fiscal_receipts WHERE ${some}`, { companyId });
    const { date_from: from = '', date_to: to = '9999' } = period;
    const added = db().all(
      `SELECT currency, purpose AS name, COUNT(*) AS count, SUM(total_amount) AS gross FROM fiscal_receipts
     WHERE company_id = :companyId AND issued_on >= :from AND issued_on < :to
     GROUP BY currency, purpose ORDER BY gross DESC, name`,
      { companyId, from, to }
    );
    expect(sumsBy(db(), companyId, 'purpose', period)).toEqual(added);
  }
);

test('the sums of a company go with its last receipt', async () => {
  const { companyId } = await person('milica.saric', 'Sava');
  const kept = () =>
    db().all('SELECT 1 FROM fiscal_receipt_sums WHERE company_id = :companyId', { companyId });
  expect(kept()).not.toEqual([]);
  db().run('DELETE FROM fiscal_receipts WHERE company_id = :companyId', { companyId });
  expect(kept()).toEqual([]);
});
