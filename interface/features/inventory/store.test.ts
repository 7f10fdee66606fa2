import { beforeEach, expect, test } from 'vitest';
import {
  adjustStock,
  listInventoryItems,
  listStockMovements,
  type InventoryItem
} from '#contract/inventory.ts';
import { useAnswers } from '#core/answers.double.ts';
import { adjustmentForm } from './forms.ts';
import { Inventory } from './store.svelte.ts';

const { answerTo, reset } = useAnswers();
beforeEach(reset);

const pump = (quantity: number) => ({ sellable_id: 'pump', warehouse_id: 'main', quantity }) as InventoryItem;

test('the stock is that of the last change, whichever answer comes last', async () => {
  const listed = [Promise.withResolvers<InventoryItem[]>(), Promise.withResolvers<InventoryItem[]>()];
  const [first, second] = listed as [(typeof listed)[0], (typeof listed)[0]];
  answerTo(listStockMovements, () => ({ transactions: [], total: 0 }));
  answerTo(adjustStock, ({ body }) => pump(20 + body.delta));
  const inventory = new Inventory();
  inventory.warehouseId = 'main';
  inventory.items = [pump(20)];
  answerTo(listInventoryItems, () => first.promise);
  const early = inventory.load();

  answerTo(listInventoryItems, () => second.promise);
  const adjusting = adjustmentForm(inventory, () => pump(20));
  adjusting.open({ direction: 'in', quantity: '5', note: 'Prijem' });
  const saving = adjusting.save();
  await expect.poll(() => inventory.items).toEqual([pump(25)]);

  second.resolve([pump(25)]);
  await saving;
  first.resolve([pump(20)]);
  await early;
  expect(inventory.items).toEqual([pump(25)]);
});
