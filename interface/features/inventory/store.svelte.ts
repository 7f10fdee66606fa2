import {
  listInventoryItems,
  listStockMovements,
  listWarehouses,
  type InventoryItem,
  type StockMovement,
  type Warehouse
} from '#contract/inventory.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';

export type StockFilter = 'all' | 'tracked' | 'low' | 'untracked';

const passes: Record<StockFilter, (item: InventoryItem) => boolean> = {
  all: () => true,
  tracked: (item) => item.tracked,
  low: (item) => item.tracked && item.low_stock,
  untracked: (item) => !item.tracked
};

/** What lies in one of the company's warehouses, and how it came to that. */
export class Inventory {
  /** Missing until the first answer. */
  warehouses = $state.raw<Warehouse[]>();
  warehouseId = $state('');
  items = $state.raw<InventoryItem[]>();
  movements = $state.raw<StockMovement[]>([]);
  movementCount = $state(0);
  filter = $state<StockFilter>('all');

  readonly #requests = createRequestScope();

  /** Another system counts what lies in this warehouse. */
  readonly isReadOnly = $derived(
    this.warehouses?.some(({ id, read_only }) => id === this.warehouseId && read_only) ?? false
  );
  readonly found = $derived((this.items ?? []).filter(passes[this.filter]));

  count = (filter: StockFilter) => (this.items ?? []).filter(passes[filter]).length;

  loadWarehouses = async (signal?: AbortSignal) => {
    const warehouses = await apiClient.call(listWarehouses, { signal });
    this.warehouses = warehouses;
    if (!warehouses.some(({ id }) => id === this.warehouseId)) this.warehouseId = warehouses[0]?.id ?? '';
  };

  /** Shows an article as the service has just answered it, before the lists have followed. */
  show = (changed: InventoryItem) => {
    this.items = this.items?.map((item) =>
      item.sellable_id === changed.sellable_id && item.warehouse_id === changed.warehouse_id ? changed : item
    );
  };

  load = async (warehouse_id = this.warehouseId, signal?: AbortSignal) => {
    if (!warehouse_id) return;
    // What lies elsewhere must not stand below this warehouse's name, however long the answer takes.
    if (this.items?.some((item) => item.warehouse_id !== warehouse_id)) {
      this.items = undefined;
      this.movements = [];
    }
    // An answer from before the last change would show the stock without it, and somebody would enter it again.
    const { isCurrent } = this.#requests.begin();
    const options = { query: { warehouse_id }, signal };
    const [items, { transactions, total }] = await Promise.all([
      apiClient.call(listInventoryItems, options),
      apiClient.call(listStockMovements, options)
    ]);
    if (!isCurrent() || warehouse_id !== this.warehouseId) return;
    this.items = items;
    this.movements = transactions;
    this.movementCount = total;
  };
}
