import { expect, test } from 'vitest';
import {
  adjustStock,
  createInventoryItem,
  createWarehouse,
  listInventoryItems,
  listStockMovements,
  listWarehouses,
  trackInventoryItem
} from '#contract/inventory.ts';
import { createInvoice, stornoInvoice } from '#contract/invoices.ts';
import { listSellables } from '#contract/sellables.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();
const milica = () => person('milica.saric', 'Sava');
type Person = Awaited<ReturnType<typeof milica>>;

let articles = 0;
async function newArticle({ call }: Person, changes: object = {}) {
  const [main] = await call(listWarehouses);
  const sku = `ZAL-${(articles += 1)}`;
  const body = {
    name: `Ležaj ${sku}`,
    sku,
    unit: 'KGM',
    unit_price: 100,
    tax: '20',
    tax_category: 'S20',
    initial_quantity: 10,
    minimum_quantity: 3,
    warehouse_id: main!.id,
    ...changes
  };
  return call(createInventoryItem, { body });
}
const stockOf = async ({ call }: Person, id: string) =>
  (await call(listSellables)).find((article) => article.id === id)?.stock_quantity;

test('stock changes by adjustments alone, never below nothing, and tracking again keeps it', async () => {
  const owner = await milica();
  const { call } = owner;
  const { sellable_id: sellableId, warehouse_id, name, sku, ...item } = await newArticle(owner);
  expect(item).toMatchObject({ tracked: true, quantity: 10, low_stock: false });
  const adjust = (delta: number, note = 'Popis') =>
    call(adjustStock, { params: { sellableId }, query: { warehouse_id }, body: { delta, note } });
  await adjust(-7.1);
  expect(await adjust(-0.2)).toMatchObject({ quantity: 2.7, low_stock: true });
  expect(await adjust(-3)).toMatchObject({
    code: 'STOCK_SHORT',
    items: [{ name, sku, available: 2.7, unit: 'KGM' }]
  });
  expect(await adjust(1, ' ')).toMatchObject({ code: 'INVALID_REQUEST', field: 'note' });

  const again = { tracked: true as const, initial_quantity: 99, minimum_quantity: 1, warehouse_id };
  expect(await call(trackInventoryItem, { params: { sellableId }, body: again })).toMatchObject({
    quantity: 2.7,
    minimum_quantity: 1,
    low_stock: false
  });

  const shop = await call(createWarehouse, {
    body: { name: 'Prodavnica', code: 'P9', address: '', kind: 'retail' }
  });
  const there = { ...again, initial_quantity: 5, warehouse_id: shop.id };
  await call(trackInventoryItem, { params: { sellableId }, body: there });
  expect(await stockOf(owner, sellableId), 'in both warehouses').toBe(7.7);
  expect(await newArticle(owner, { sku })).toMatchObject({ code: 'SKU_TAKEN' });

  const stranger = await person('milica.saric', 'Triglav');
  expect(await stranger.call(listInventoryItems, { query: { warehouse_id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

test('an issued invoice takes its articles out, also more than there are, and its storno brings them back', async () => {
  const owner = await person('ana.kovac', 'Bilans');
  const { call } = owner;
  const { sellable_id, name, unit: jm, warehouse_id } = await newArticle(owner);
  const line = { sellable_id, name, jm, jm_price: 100, tax_category: 'S20', tax: '20' };
  const invoice = await call(createInvoice, {
    body: {
      operation_id: 'goods-leave',
      invoice: {
        type: '380',
        invoice_date: '2026-03-02',
        promet_date: '2026-03-02',
        avans_payment_date: '2026-03-02',
        currency: 'RSD',
        client_firm_name: 'Vršac Metal d.o.o.',
        client_pib: '100948572',
        client_address: 'Žitna 1',
        client_city: 'Vršac',
        client_zip: '26300'
      },
      items: [
        { ...line, quantity: 8 },
        { ...line, quantity: 4 },
        { ...line, jm: 'H87', quantity: 1 }
      ]
    }
  });
  expect(invoice).toMatchObject({ status: 'sent' });
  expect(await stockOf(owner, sellable_id)).toBe(-2);

  await call(stornoInvoice, {
    body: { invoice_id: invoice.id, storno_number: 'ST-ZAL', reason: 'Greška' }
  });
  expect(await stockOf(owner, sellable_id)).toBe(10);
  const { transactions, total } = await call(listStockMovements, { query: { warehouse_id } });
  expect(total).toBeGreaterThanOrEqual(transactions.length);
  expect(transactions.slice(0, 3)).toMatchObject([
    { source: 'storno', delta: 12, quantity: 10, invoice_number: invoice.invoice_number },
    { source: 'invoice', delta: -12, quantity: -2, invoice_number: invoice.invoice_number },
    { source: 'initial', delta: 10, quantity: 10, invoice_number: '' }
  ]);
});
