import { expect, test } from 'vitest';
import {
  adjustStock,
  createInventoryItem,
  createWarehouse,
  listInventoryItems,
  listStockMovements,
  listWarehouses,
  trackInventoryItem,
  type InventoryItem
} from '#contract/inventory.ts';
import { createInvoice, stornoInvoice } from '#contract/invoices.ts';
import { deleteSellable, listSellables } from '#contract/sellables.ts';
import { useService } from '../core/service.double.ts';
import { moveStock } from './stock.ts';

const { person, db } = useService();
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

test('stock changes by adjustments alone, never below nothing, and leaves with its article', async () => {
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

  await call(deleteSellable, { body: { company_id: owner.companyId, item_id: sellableId } });
  const { transactions } = await call(listStockMovements, { query: { warehouse_id } });
  expect(transactions[0]).toMatchObject({ source: 'deleted', sku, delta: -2.7, quantity: 0 });

  const stranger = await person('milica.saric', 'Triglav');
  expect(await stranger.call(listInventoryItems, { query: { warehouse_id } })).toMatchObject({
    code: 'NOT_FOUND'
  });
});

/** Issues an invoice for these quantities of an article. */
type Sold = { quantity: number; jm?: string };
const sell = ({ call }: Person, { sellable_id, name, unit: jm }: InventoryItem, sold: Sold[]) =>
  call(createInvoice, {
    body: {
      operation_id: crypto.randomUUID(),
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
      items: sold.map((line) => ({
        sellable_id,
        name,
        jm,
        jm_price: 100,
        tax_category: 'S20',
        tax: '20',
        ...line
      }))
    }
  });

test('an issued invoice takes its articles out, also more than there are, and its storno brings them back', async () => {
  const owner = await person('ana.kovac', 'Bilans');
  const { call } = owner;
  const article = await newArticle(owner);
  const { sellable_id, warehouse_id } = article;
  const shop = await call(createWarehouse, {
    body: { name: 'Prodavnica', code: 'P9', address: '', kind: 'retail' }
  });
  await call(trackInventoryItem, {
    params: { sellableId: sellable_id },
    body: { tracked: true, initial_quantity: 1.2, minimum_quantity: 0, warehouse_id: shop.id }
  });
  const invoice = await sell(owner, article, [{ quantity: 8 }, { quantity: 4 }, { jm: 'H87', quantity: 1 }]);
  expect(invoice).toMatchObject({ status: 'sent' });
  expect(await stockOf(owner, sellable_id)).toBe(-0.8);

  await call(stornoInvoice, {
    body: { invoice_id: invoice.id, storno_number: 'ST-ZAL', reason: 'Greška' }
  });
  expect(await stockOf(owner, sellable_id)).toBe(11.2);
  const { transactions, total } = await call(listStockMovements, { query: { warehouse_id } });
  expect(total).toBeGreaterThanOrEqual(transactions.length);
  expect(transactions.slice(0, 3)).toMatchObject([
    { source: 'storno', delta: 10.8, quantity: 10, invoice_number: invoice.invoice_number },
    { source: 'invoice', delta: -10.8, quantity: -0.8, invoice_number: invoice.invoice_number },
    { source: 'initial', delta: 10, quantity: 10, invoice_number: '' }
  ]);
});

test('beside BizniSoft a sale moves what is counted here, and not what lies in its places', async () => {
  const owner = await milica();
  const { call } = owner;
  const article = await newArticle(owner);
  const { sellable_id: sellableId } = article;
  const place = (await call(listWarehouses)).find(({ read_only: isReadOnly }) => isReadOnly)!;
  const tracked = { tracked: true as const, initial_quantity: 0, minimum_quantity: 0 };
  await call(trackInventoryItem, {
    params: { sellableId },
    body: { ...tracked, warehouse_id: place.id }
  });
  moveStock(db(), { warehouseId: place.id, sellableId }, 50, { at: '2026-03-01', source: 'sync' });

  const invoice = await sell(owner, article, [{ quantity: 4 }]);
  expect(await stockOf(owner, sellableId)).toBe(56);
  await sell(owner, article, [{ quantity: 30 }]);
  expect(await stockOf(owner, sellableId), 'only BizniSoft has that many').toBe(56);
  await call(stornoInvoice, {
    body: { invoice_id: invoice.id, storno_number: 'ST-BS', reason: 'Greška' }
  });
  expect(await stockOf(owner, sellableId)).toBe(60);
});
