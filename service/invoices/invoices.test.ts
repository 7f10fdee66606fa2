import { beforeAll, expect, test } from 'vitest';
import { listAuditLog } from '#contract/audit.ts';
import { moveExchangeInvoice, orderExchangeBehaviour, type ExchangeBehaviour } from '#contract/exchange.ts';
import {
  createInvoice,
  decideInvoice,
  getInvoice,
  getInvoiceDocument,
  listBuyerAdvances,
  searchInvoices,
  sendInvoice,
  stornoInvoice,
  trackAdvances,
  updateInvoice,
  voidInvoice,
  type InvoiceDraftData,
  type InvoiceForm,
  type NewInvoiceItem
} from '#contract/invoices.ts';
import { previewNextNumber } from '#contract/numbering.ts';
import { listPartners } from '#contract/partners.ts';
import { dayOf } from '../core/days.ts';
import { during } from '../core/events.ts';
import { useService } from '../core/service.double.ts';

const { person, db, address, soon } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let milica: Person;

beforeAll(async () => {
  milica = await person('milica.saric', 'Sava');
});

const line = { name: 'Čelik', jm_price: 100, quantity: 3, jm: 'kom', tax_category: 'S20', tax: '20' };
const place = { client_address: 'Žitna 1', client_city: 'Vršac', client_zip: '26300' };
const vrsac = { client_firm_name: 'Vršac Metal d.o.o.', client_pib: '100948572' };
const zlatar = { client_firm_name: 'Zlatar Drvo d.o.o.', client_pib: '105550122' };
const abroad = {
  is_foreign: true,
  client_firm_name: 'Đuro Stahl GmbH',
  client_pib: 'ATU12345678',
  client_country: 'AT',
  currency: 'EUR'
};

const today = dayOf(new Date().toISOString());

let wishes = 0;
const newWish = () => `wish-${(wishes += 1)}-of-a-test`;

const bodyOf = (form: Partial<InvoiceForm> = {}, lines: Partial<NewInvoiceItem>[] = [{}]) => ({
  operation_id: newWish(),
  invoice: {
    type: '380' as const,
    invoice_date: '2026-03-02',
    promet_date: '2026-03-02',
    avans_payment_date: '2026-03-02',
    currency: 'RSD',
    ...place,
    ...vrsac,
    ...form
  },
  items: lines.map((change) => ({ ...line, ...change }))
});
const create = (form?: Partial<InvoiceForm>, lines?: Partial<NewInvoiceItem>[], more = {}) =>
  milica.call(createInvoice, { body: { ...bodyOf(form, lines), ...more } });
const contentsOf = (invoice: { request_data: string }) =>
  JSON.parse(Buffer.from(invoice.request_data, 'base64').toString('utf8')) as InvoiceDraftData;
/** Those that arrive from the exchange meanwhile don't count. */
const countInvoices = () =>
  db().one<{ count: number }>("SELECT COUNT(*) AS count FROM invoices WHERE sales_type = 'sales'")!.count;

async function orderExchange(behaviour: ExchangeBehaviour) {
  const operator = await person('operator', 'Vršac');
  await operator.call(orderExchangeBehaviour, { body: behaviour });
}

test('a new invoice gets the previewed number and amounts that the service has computed itself', async () => {
  const { next_invoice_number: preview } = await milica.call(previewNextNumber, { body: { type: '380' } });
  const invoice = await create({ total_to_pay: 1, invoice_number: '77', invoice_date: today }, [
    { discount_pct: 10 },
    { jm_price: 0.333, quantity: 10 }
  ]);
  expect(invoice).toMatchObject({
    invoice_number: preview,
    total_amount: '273.33',
    total_to_pay: '328.00',
    status: 'sent',
    e_invoice_status: 'New',
    created_by: 'Milica Šarić'
  });
  expect(contentsOf(invoice)).toMatchObject({
    invoice: { client_firm_name: 'Vršac Metal d.o.o.', invoice_number: preview, total_to_pay: 328 },
    items: [{ name: 'Čelik', jm: 'H87', discount: 30, total: 270, total_with_pdv: 324 }, {}]
  });
  const log = await milica.call(listAuditLog, { query: { search: preview } });
  expect(log.data).toMatchObject([{ subject: `${preview}, Vršac Metal d.o.o.` }]);
});

test('the same wish sent again makes one invoice, also when its answer was lost', async () => {
  const body = bodyOf();
  const before = countInvoices();
  await fetch(`${address()}/v1/test/faults`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ path: `/company/${milica.companyId}/invoices`, kind: 'lost-answer' })
  });
  await expect(milica.call(createInvoice, { body })).rejects.toThrow();
  const [first, second] = await Promise.all([
    milica.call(createInvoice, { body }),
    milica.call(createInvoice, { body })
  ]);
  expect(second).toEqual(first);
  expect(countInvoices()).toBe(before + 1);
});

test('invoices written at the same moment never share a number', async () => {
  const invoices = await Promise.all(Array.from({ length: 12 }, () => create()));
  expect(new Set(invoices.map((invoice) => invoice.invoice_number)).size).toBe(12);
});

test('an invoice that the exchange refuses leaves nothing behind', async () => {
  const before = countInvoices();
  await orderExchange({ kind: 'refuse', reason: 'Neispravan JBKJS' });
  expect(await create()).toMatchObject({ code: 'EXCHANGE_REFUSED', error: 'Neispravan JBKJS' });
  await orderExchange({ kind: 'unavailable' });
  expect(await create()).toMatchObject({ code: 'EXCHANGE_UNAVAILABLE' });
  expect(countInvoices()).toBe(before);
  expect(await create()).toMatchObject({ status: 'sent' });
});

test('an invoice whose answer the exchange has lost is found there again', async () => {
  await orderExchange({ kind: 'lose-answer' });
  const { id, ...invoice } = await create();
  expect(invoice).toMatchObject({ e_invoice_id: '', lifecycle: { warnings: [expect.any(String)] } });
  await soon(async () => {
    const found = await milica.call(getInvoice, { params: { invoiceId: id } });
    expect(found).toMatchObject({ e_invoice_id: expect.stringMatching(/^\d+$/), e_invoice_status: 'Sent' });
  });
});

test.each([
  ['no lines', {}, [], 'items'],
  ['no buyer', { client_firm_name: ' ' }, [{}], 'client_firm_name'],
  ['an untaxed delivery without its reason', {}, [{ tax_category: 'E', tax: '0' }], 'tax_exemption_reason'],
  ['an amount that no sum can hold', {}, [{ jm_price: 1e12 }], 'items'],
  ['an amount that no number can hold', {}, [{ jm_price: 1e300, quantity: 1e300 }], 'items'],
  ['a negative price', {}, [{ jm_price: -5 }], 'items.0'],
  ['a day that never was', { invoice_date: '0000-01-01' }, [{}], 'invoice_date'],
  ['a line without name', {}, [{}, { name: ' ' }], 'items.1'],
  ['another rate than the category has', {}, [{ tax: '10' }], 'items.0'],
  ['a currency in which nobody writes', { currency: 'XAU' }, [{}], 'currency'],
  ['a buyer abroad without country', { ...abroad, client_country: '' }, [{}], 'client_country'],
  [
    'a reference without its number',
    { type: '381' as const, source_invoices: [{ invoice_number: ' ' }] },
    [{}],
    'source_invoices'
  ],
  [
    'a period that ends before it begins',
    { type: '381' as const, period_from: '2026-04-30', period_to: '2026-04-01' },
    [{}],
    'period_to'
  ]
])('%s is refused by the field', async (_fault, form, lines, field) => {
  expect(await create(form, lines)).toMatchObject({ code: expect.any(String), field });
});

test('a sent invoice arrives at its buyer, whose decision comes back', async () => {
  const heard: string[] = [];
  during('invoice.status-changed', (_db, { invoiceId, to }) => void heard.push(`${invoiceId} ${to}`));
  const { id, e_invoice_id: eInvoiceId, invoice_number: number } = await create();
  const operator = await person('operator', 'Vršac');
  await operator.call(moveExchangeInvoice, { params: { eInvoiceId }, body: { status: 'Sent' } });
  const buyer = await person('vrsac.prodaja', 'Vršac');
  const {
    data: [arrived]
  } = await buyer.call(searchInvoices, { query: { sales_type: 'purchase', search: `sava ${number}` } });
  expect(arrived).toMatchObject({
    e_invoice_status: 'New',
    client_pib: '108734526',
    total_to_pay: '360.00'
  });

  const { xml, certificates } = await buyer.call(getInvoiceDocument, { params: { invoiceId: arrived!.id } });
  expect(xml).toContain(`<cbc:ID>${number}</cbc:ID>`);
  expect(certificates).toHaveLength(1);
  expect(await milica.call(getInvoice, { params: { invoiceId: id } })).toMatchObject({
    e_invoice_status: 'Seen'
  });

  const decision = {
    e_invoice_id: Number(eInvoiceId),
    decision: 'reject',
    reason: 'Cena nije po ponudi'
  } as const;
  await buyer.call(decideInvoice, { body: decision });
  expect(await buyer.call(decideInvoice, { body: decision })).toMatchObject({ code: 'INVOICE_DECIDED' });
  const { status_history: steps } = await buyer.call(getInvoice, { params: { invoiceId: arrived!.id } });
  expect(steps.at(-1)).toMatchObject({ new_status: 'Rejected', user_name: 'Jelena Marić' });
  expect(await milica.call(getInvoice, { params: { invoiceId: id } })).toMatchObject({
    e_invoice_status: 'Rejected',
    lifecycle: { next_action: 'storno', blocking_reason: 'Cena nije po ponudi' }
  });
  expect(
    db().one('SELECT title FROM notifications WHERE group_key LIKE :key ORDER BY id DESC', {
      key: `%invoice:${id}`
    })
  ).toMatchObject({ title: 'notifications.events.invoiceRejected' });

  await milica.call(stornoInvoice, {
    body: { invoice_id: id, reason: 'Cena', storno_number: `S-${number}` }
  });
  expect(await buyer.call(getInvoice, { params: { invoiceId: arrived!.id } })).toMatchObject({
    e_invoice_status: 'Storno',
    lifecycle: { status_group: 'cancelled', next_action: '' }
  });
  // Other features hear of each step in both books, once.
  const changes = ['Rejected', 'Storno'].flatMap((status) => [`${id} ${status}`, `${arrived!.id} ${status}`]);
  expect(heard.filter((change) => changes.includes(change)).sort()).toEqual(changes.sort());
});

test('received invoices are found by their currency and by what they were spent on', async () => {
  const operator = await person('operator', 'Vršac');
  const buyer = await person('vrsac.prodaja', 'Vršac');
  const { e_invoice_id: eInvoiceId } = await create({ currency: 'EUR' }, [{ name: 'Dizel gorivo' }]);
  await operator.call(moveExchangeInvoice, { params: { eInvoiceId }, body: { status: 'Sent' } });
  const count = async (currency_scope: 'domestic' | 'foreign', expense_category: string) => {
    const query = { sales_type: 'purchase', currency_scope, expense_category } as const;
    return (await buyer.call(searchInvoices, { query })).total_items;
  };
  expect(await count('foreign', 'fuel')).toBe(1);
  expect(await count('domestic', 'fuel')).toBe(0);
  expect(await count('foreign', 'rent')).toBe(0);
});

test('an advance invoice has one tax rate', async () => {
  const lines = [{}, { tax_category: 'S10', tax: '10' }];
  expect(await create({ type: '386' }, lines)).toMatchObject({ code: 'ADVANCE_OF_SEVERAL_RATES' });
});

test('an advance is used up to its balance by its own buyer, and storno gives it back', async () => {
  const advance = await create({ type: '386', ...zlatar }, [{ jm_price: 1000, quantity: 1 }]);
  const use = (total: number, buyer = zlatar) =>
    create({ ...buyer, applied_advances: [{ id: advance.id, total }] }, [{ jm_price: 1000, quantity: 1 }]);

  const invoice = await use(700);
  expect(invoice).toMatchObject({
    total_to_pay: '500.00',
    total_amount: '416.67',
    avans_summary: {
      applied_count: 1,
      applied_amount: '700.00',
      references: [{ id: advance.id, pending: true }]
    }
  });
  const planned = { ...zlatar, applied_advances: [{ id: advance.id, total: 60 }] };
  expect(await create(planned, [{}], { for_approval: true }), 'a draft').toMatchObject({
    total_to_pay: '300.00'
  });
  expect(contentsOf(invoice).invoice.applied_advances).toMatchObject([
    { total: 700, price: 583.33, tax_category: 'S20', tax: '20' }
  ]);

  expect(await use(700)).toMatchObject({ code: 'ADVANCE_USED_UP', remaining_amount: '500.00' });
  expect(await use(100, vrsac)).toMatchObject({ code: 'ADVANCE_OF_ANOTHER_BUYER' });
  expect(await use(1201)).toMatchObject({ code: 'ADVANCE_USED_UP' });
  const storno = (id: string) =>
    milica.call(stornoInvoice, { body: { invoice_id: id, reason: 'Greška', storno_number: `S-${id}` } });
  expect(await storno(advance.id)).toMatchObject({ code: 'ADVANCE_IN_USE' });

  expect(await storno(invoice.id)).toMatchObject({ status: 'storno', storno_number: `S-${invoice.id}` });
  expect(await storno(invoice.id)).toMatchObject({ code: 'STORNO_IMPOSSIBLE' });
  const open = await milica.call(listBuyerAdvances, {
    query: { client_pib: zlatar.client_pib, currency: 'RSD' }
  });
  expect(open.find(({ id }) => id === advance.id)).toMatchObject({ remaining_amount: '1200.00' });
  const { data, state_counts: counts } = await milica.call(trackAdvances, {
    query: { search: advance.invoice_number }
  });
  expect(counts).toEqual({ open: 1 });
  expect(data).toMatchObject([{ released: true, usages: [{ released: true, amount: '700.00' }] }]);

  const { id, invoice_number: number } = advance;
  const source = { odobrenje_type: 'avans', source_invoices: [{ id, invoice_number: number }] };
  await create({ type: '381', ...zlatar, ...source }, [{ jm_price: 400, quantity: 1 }]);
  expect(await use(721), 'after a credit note').toMatchObject({ remaining_amount: '720.00' });
});

test('the parts of an advance come to its base and its tax, to the cent', async () => {
  const { id } = await create({ type: '386', ...zlatar }, [{ jm_price: 83.34, quantity: 1 }]);
  const offered = async () => {
    const query = { client_pib: zlatar.client_pib, currency: 'RSD' };
    return (await milica.call(listBuyerAdvances, { query })).find((advance) => advance.id === id);
  };
  const nets: unknown[] = [];
  for (const [total, remaining_net] of [
    [33.33, '83.34'],
    [33.33, '55.56'],
    [33.35, '27.78']
  ] as const) {
    expect(await offered()).toMatchObject({ remaining_net });
    const invoice = await create({ ...zlatar, applied_advances: [{ id, total }] });
    nets.push(contentsOf(invoice).invoice.applied_advances?.[0]?.price);
  }
  expect(nets).toEqual([27.78, 27.78, 27.78]);
  expect(await offered()).toMatchObject({ remaining_amount: '0.00', remaining_net: '0.00' });
});

test('a credit note and the invoice that it corrects know of each other', async () => {
  const { id, invoice_number: number } = await create();
  const source = { id, invoice_number: number };
  expect(await create({ type: '381' })).toMatchObject({ code: 'INVOICE_INVALID', field: 'source_invoices' });
  const period = { period_from: '2026-04-01', period_to: '2026-04-30' };
  expect(await create({ type: '381', ...period })).toMatchObject({ status: 'sent' });
  const note = await create({ type: '381', source_invoices: [source, source] });
  expect(note.links).toMatchObject([{ link_type: 'corrects', id, number }]);
  const links = async () => (await milica.call(getInvoice, { params: { invoiceId: id } })).links;
  const seen = { link_type: 'corrected_by', number: note.invoice_number, amount: `-${note.total_to_pay}` };
  expect(await links()).toMatchObject([{ ...seen, is_valid: true }]);
  await milica.call(stornoInvoice, {
    body: { invoice_id: note.id, storno_number: 'ST-KO', reason: 'Greška' }
  });
  expect(await links()).toMatchObject([{ ...seen, is_valid: false }]);
});

test('a correction takes back what was charged', async () => {
  const line = { tax_category: 'N', tax: '0', quantity: -1 };
  const form = { tax_exemption_reason: 'PDV-RS-N' };
  expect(await create(form, [line])).toMatchObject({ status: 'sent', total_to_pay: '-100.00' });
});

test('a draft waits without a number until somebody sends it, and then can not be changed', async () => {
  const { id, version, ...draft } = await create({}, [], { for_approval: true });
  expect(draft).toMatchObject({ status: 'draft', invoice_number: '', lifecycle: { next_action: 'send' } });
  const params = { invoiceId: id };
  const send = () => milica.call(sendInvoice, { params, body: { operation_id: newWish() } });
  expect(await send(), 'without lines').toMatchObject({ code: 'INVOICE_INVALID' });

  const { operation_id: _wish, ...changes } = bodyOf();
  expect(await milica.call(updateInvoice, { params, body: { version, ...changes } })).toMatchObject({
    total_to_pay: '360.00'
  });
  expect(await milica.call(updateInvoice, { params, body: { version, ...changes } })).toMatchObject({
    code: 'VERSION_CONFLICT'
  });
  const sent = await send();
  expect(sent).toMatchObject({ status: 'sent', invoice_number: expect.stringMatching(/^2026-\d+$/) });
  expect(
    await milica.call(updateInvoice, { params, body: { version: sent.version, ...changes } })
  ).toMatchObject({
    code: 'INVOICE_ISSUED'
  });
});

test('an invoice for abroad stays in the books, brings its buyer into the register and can be declared void', async () => {
  const invoice = await create({ ...abroad, average_discount: 10 }, [
    { tax_category: 'Z', tax: 0, jm: 'Stück' }
  ]);
  expect(invoice).toMatchObject({
    status: 'not_sef',
    e_invoice_id: '',
    total_to_pay: '270.00',
    is_foreign: true
  });
  expect(invoice.invoice_number).toMatch(/^F-/);
  expect(await milica.call(listPartners)).toContainEqual(
    expect.objectContaining({ firm_name: 'Đuro Stahl GmbH', country: 'AT' })
  );
  const params = { invoiceId: invoice.id };
  expect(await milica.call(voidInvoice, { params, body: { reason: ' ' } })).toMatchObject({
    field: 'reason'
  });
  expect(await milica.call(voidInvoice, { params, body: { reason: 'Duplo' } })).toMatchObject({
    status: 'void'
  });
});

test('searches combine all filters, and each list of counts leaves its own out', async () => {
  await create({ client_firm_name: 'Đorđe Ćosić', client_pib: '', client_type: 'individual' }, [
    { jm_price: 5000 }
  ]);
  const search = (more: object) =>
    milica.call(searchInvoices, { query: { sales_type: 'sales', search: 'djordje cosic', ...more } });
  const found = await search({ status: 'not_sef', amount_min: 17999, exclude_foreign: true, type: '380' });
  expect(found).toMatchObject({
    total_items: 1,
    data: [{ client_firm_name: 'Đorđe Ćosić' }],
    companies: [{ name: 'Đorđe Ćosić', pib: '' }],
    sums: [{ currency: 'RSD', total_to_pay: '18000.00' }]
  });
  expect(await search({ status: 'sent' })).toMatchObject({
    total_items: 0,
    status_counts: [{ status: 'not_sef', count: 1 }]
  });
  expect(await search({ type: 'foreign' })).toMatchObject({ total_items: 0 });
  const approved = await milica.call(searchInvoices, {
    query: { sales_type: 'sales', status: 'sent,Approved' }
  });
  expect(approved.data.every(({ e_invoice_status: status }) => status === 'Approved')).toBe(true);
});

test('a proforma counts among its own kind, and not beside invoices', async () => {
  await create({ type: 'p380', client_firm_name: 'Predračunski kupac' });
  const search = async (type: 'all' | 'p380') =>
    milica.call(searchInvoices, { query: { sales_type: 'sales', search: 'predracunski', type } });
  expect(await search('all')).toMatchObject({ total_items: 1, sums: [{ total_to_pay: '0.00' }] });
  expect(await search('p380')).toMatchObject({ total_items: 1, sums: [{ total_to_pay: '360.00' }] });
});

test('a dispatch advice that bears the id of a stranger’s invoice leads to none', async () => {
  const { id } = await create();
  const stranger = await person('vrsac.nabavka', 'Vršac');
  const advice = { id, number: '17', doc_kind: 'DESPATCH' } as const;
  const { links } = await stranger.call(createInvoice, {
    body: bodyOf({ ...zlatar, despatch_advices: [advice] })
  });
  expect(links).toMatchObject([{ id, number: '17' }]);
  expect(await milica.call(getInvoice, { params: { invoiceId: id } })).toMatchObject({ links: [] });
});

test('strangers see and change nothing, whatever company they say they are from', async () => {
  const { id } = await create();
  const stranger = await person('vrsac.nabavka', 'Vršac');
  const params = { invoiceId: id, companyId: milica.companyId };
  const refused = [
    stranger.call(searchInvoices, { params, query: { sales_type: 'sales' } }),
    stranger.call(createInvoice, { params, body: bodyOf() })
  ];
  for (const answer of await Promise.all(refused)) expect(answer).toMatchObject({ code: 'FORBIDDEN' });
  const hidden = [
    stranger.call(getInvoice, { params }),
    stranger.call(stornoInvoice, { body: { invoice_id: id, reason: 'x', storno_number: 'x' } }),
    stranger.call(getInvoiceDocument, { params: { invoiceId: id, companyId: stranger.companyId } })
  ];
  for (const answer of await Promise.all(hidden)) expect(answer).toMatchObject({ code: 'NOT_FOUND' });
});
