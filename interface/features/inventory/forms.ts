import {
  adjustStock,
  createInventoryItem,
  createWarehouse,
  trackInventoryItem,
  type InventoryItem,
  type NewWarehouse
} from '#contract/inventory.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { codeOf, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { readTypedNumber, writeTypedNumber } from '#core/typed-number.ts';
import { isForeignRate } from '#features/catalogue/index.ts';
import type { Inventory } from './store.svelte.ts';
import { stockFailure } from './words.ts';

type Fault<Form> = { field: keyof Form; text: PlainMessageKey } | undefined;

const none = 0;
/** An empty field counts as nothing. */
const amountOf = (text: string) => (text.trim() ? readTypedNumber(text) : none);
const isAmount = (text: string) => (amountOf(text) ?? -1) >= 0;

export type NewItem = Record<'name' | 'sku' | 'unit' | 'unit_price' | 'tax' | 'initial' | 'minimum', string>;
export const newItem = (unit: string, tax: string): NewItem => ({
  name: '',
  sku: '',
  unit,
  unit_price: '',
  tax,
  initial: '',
  minimum: ''
});

function findItemFault({ name, sku, unit, unit_price, tax, initial, minimum }: NewItem): Fault<NewItem> {
  if (!name.trim()) return { field: 'name', text: 'sellables.nameRequired' };
  if (!sku.trim()) return { field: 'sku', text: 'sellables.codeRequired' };
  if (!unit.trim()) return { field: 'unit', text: 'sellables.unitRequired' };
  if ((readTypedNumber(unit_price) ?? 0) <= 0) {
    return { field: 'unit_price', text: 'inventoryPage.errors.price' };
  }
  if (!isForeignRate(tax)) return { field: 'tax', text: 'sellables.vatRateInvalidEu' };
  if (!isAmount(initial)) return { field: 'initial', text: 'inventoryPage.errors.quantity' };
  if (!isAmount(minimum)) return { field: 'minimum', text: 'inventoryPage.errors.quantity' };
}

const reload = (inventory: Inventory, success: PlainMessageKey) => {
  reportSuccess(success);
  return inventory.load();
};

/** An article that is new in the catalogue too. */
export const itemForm = (inventory: Inventory) =>
  new DialogForm(newItem('', ''), {
    findFault: findItemFault,
    send: ({ name, sku, unit, unit_price, tax: typedRate, initial, minimum }, operation_id) => {
      const tax = String(readTypedNumber(typedRate));
      return apiClient.call(createInventoryItem, {
        body: {
          name: name.trim(),
          sku: sku.trim(),
          unit: unit.trim(),
          unit_price: readTypedNumber(unit_price)!,
          tax,
          tax_category: taxCategoryForRate(tax),
          initial_quantity: amountOf(initial)!,
          minimum_quantity: amountOf(minimum)!,
          warehouse_id: inventory.warehouseId,
          operation_id
        }
      });
    },
    explain: stockFailure,
    done: () => reload(inventory, 'inventoryPage.success.created')
  });

export type Tracking = { item: InventoryItem; initial: string; minimum: string };
export const trackingOf = (item: InventoryItem): Tracking => ({
  item,
  initial: '',
  minimum: item.tracked ? writeTypedNumber(item.minimum_quantity) : ''
});

/** Begins to count an article, or changes the amount at which it counts as running out. */
export const trackingForm = (inventory: Inventory, empty: Tracking) =>
  new DialogForm(empty, {
    findFault: ({ initial, minimum }): Fault<Tracking> => {
      if (!isAmount(initial)) return { field: 'initial', text: 'inventoryPage.errors.quantity' };
      if (!isAmount(minimum)) return { field: 'minimum', text: 'inventoryPage.errors.quantity' };
    },
    send: async ({ item, initial, minimum }) => {
      const tracked = await apiClient.call(trackInventoryItem, {
        params: { sellableId: item.sellable_id },
        body: {
          tracked: true,
          initial_quantity: amountOf(initial)!,
          minimum_quantity: amountOf(minimum)!,
          warehouse_id: inventory.warehouseId
        }
      });
      inventory.show(tracked);
    },
    explain: stockFailure,
    done: ({ item }) =>
      reload(
        inventory,
        item.tracked ? 'inventoryPage.success.tracking' : 'inventoryPage.success.trackingEnabled'
      )
  });

export type Adjustment = { direction: 'in' | 'out'; quantity: string; note: string };

export const stockChange = ({ direction, quantity }: Adjustment) =>
  (readTypedNumber(quantity) ?? 0) * (direction === 'in' ? 1 : -1);

export function findAdjustmentFault({ quantity, note }: Adjustment): Fault<Adjustment> {
  if ((readTypedNumber(quantity) ?? 0) <= 0) {
    return { field: 'quantity', text: 'inventoryPage.errors.quantityRequired' };
  }
  if (!note.trim()) return { field: 'note', text: 'inventoryPage.errors.noteRequired' };
}

export const adjustmentForm = (inventory: Inventory, item: () => InventoryItem) =>
  new DialogForm<Adjustment>(
    { direction: 'in', quantity: '', note: '' },
    {
      findFault: findAdjustmentFault,
      send: async (form, operation_id) => {
        try {
          const adjusted = await apiClient.call(adjustStock, {
            params: { sellableId: item().sellable_id },
            query: { warehouse_id: inventory.warehouseId },
            body: { delta: stockChange(form), note: form.note.trim(), operation_id }
          });
          inventory.show(adjusted);
        } catch (error) {
          // Somebody else has taken of it: the form reckons with what is left.
          if (codeOf(error) === 'STOCK_SHORT') void inventory.load().catch(() => undefined);
          throw error;
        }
      },
      explain: stockFailure,
      done: () => reload(inventory, 'inventoryPage.success.adjusted')
    }
  );

export const newWarehouse: NewWarehouse = { name: '', code: '', address: '', kind: 'warehouse' };

export const warehouseForm = (inventory: Inventory) => {
  let createdId = '';
  return new DialogForm<NewWarehouse>(newWarehouse, {
    findFault: ({ name, code }): Fault<NewWarehouse> => {
      if (!name.trim()) return { field: 'name', text: 'inventoryPage.errors.warehouseName' };
      if (!code.trim()) return { field: 'code', text: 'inventoryPage.errors.warehouseCode' };
    },
    send: async ({ name, code, address, kind }, operation_id) => {
      const body = { name: name.trim(), code: code.trim(), address: address.trim(), kind, operation_id };
      createdId = (await apiClient.call(createWarehouse, { body })).id;
    },
    explain: stockFailure,
    done: async () => {
      reportSuccess('inventoryPage.success.warehouseCreated');
      await inventory.loadWarehouses();
      inventory.warehouseId = createdId || inventory.warehouseId;
    }
  });
};
