import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

const Text = Type.String({ maxLength: 300 });
const RequiredText = Type.String({ maxLength: 300, pattern: '\\S' });
/** Quantities beyond this are typing errors. */
const most = 1_000_000_000;
const Quantity = Type.Number({ minimum: -most, maximum: most });
const NotNegative = Type.Number({ minimum: 0, maximum: most });

export const warehouseKinds = ['retail', 'warehouse', 'production', 'other'] as const;

const WarehouseForm = {
  name: RequiredText,
  code: RequiredText,
  address: Text,
  kind: Type.Enum([...warehouseKinds])
};
export const Warehouse = Type.Object({
  id: Id,
  ...WarehouseForm,
  /** Another system counts what lies there, so nobody can do it here. */
  read_only: Type.Boolean()
});
export type Warehouse = Static<typeof Warehouse>;
export type NewWarehouse = Omit<Warehouse, 'id' | 'read_only'>;

/** The first one is the company's main one. */
export const listWarehouses = endpoint('GET', '/company/:companyId/inventory/warehouses', {
  access: company.stock(),
  answer: Type.Array(Warehouse)
});

/** Refused with WAREHOUSE_CODE_TAKEN. */
export const createWarehouse = endpoint('POST', '/company/:companyId/inventory/warehouses', {
  access: company.stock(),
  body: Type.Object({ ...WarehouseForm, operation_id: Type.Optional(OperationId) }),
  answer: Warehouse
});

/** An article of the company, and how much of it lies in one warehouse. */
export const InventoryItem = Type.Object({
  sellable_id: Id,
  name: Type.String(),
  sku: Type.String(),
  unit: Type.String(),
  unit_price: Type.Number(),
  currency: Type.String(),
  tax: Type.String(),
  tax_category: Type.String(),
  /** The rest is 0 where it isn't. */
  tracked: Type.Boolean(),
  quantity: Quantity,
  initial_quantity: Quantity,
  minimum_quantity: Quantity,
  low_stock: Type.Boolean(),
  warehouse_id: Id
});
export type InventoryItem = Static<typeof InventoryItem>;

const InWarehouse = Type.Object({ warehouse_id: Id });

/** All articles that can lie in a warehouse, so no services. */
export const listInventoryItems = endpoint('GET', '/company/:companyId/inventory/items', {
  access: company.stock(),
  query: InWarehouse,
  answer: Type.Array(InventoryItem)
});

/** Adds a tracked article, also to the catalogue. Refused with SKU_TAKEN. */
export const createInventoryItem = endpoint('POST', '/company/:companyId/inventory/items', {
  access: company.stock(),
  body: Type.Object({
    name: RequiredText,
    sku: RequiredText,
    unit: Type.String({ minLength: 1, maxLength: 40 }),
    unit_price: Type.Number({ exclusiveMinimum: 0, maximum: most }),
    tax: Type.String({ maxLength: 10 }),
    tax_category: Type.String({ maxLength: 10 }),
    initial_quantity: NotNegative,
    minimum_quantity: NotNegative,
    warehouse_id: Id,
    operation_id: Type.Optional(OperationId)
  }),
  answer: InventoryItem
});

/**
 * Begins to track an article, or changes its minimum. One that is tracked already keeps its stock, whatever
 * `initial_quantity` says: only an adjustment changes that.
 */
export const trackInventoryItem = endpoint('PUT', '/company/:companyId/inventory/items/:sellableId', {
  access: company.stock(),
  body: Type.Object({
    tracked: Type.Literal(true),
    initial_quantity: NotNegative,
    minimum_quantity: NotNegative,
    warehouse_id: Id
  }),
  answer: InventoryItem
});

/** What a refusal with STOCK_SHORT names in its `items`. */
export const MissingStock = Type.Object({
  name: Type.String(),
  sku: Type.String(),
  available: Quantity,
  unit: Type.String()
});
export type MissingStock = Static<typeof MissingStock>;

/**
 * Positive for goods that came, negative for goods that went; the note says why. Where another system keeps the stock of
 * the warehouse, it is refused with STOCK_KEPT_ELSEWHERE.
 */
export const adjustStock = endpoint('POST', '/company/:companyId/inventory/items/:sellableId/adjust', {
  access: company.stock(),
  query: InWarehouse,
  body: Type.Object({
    delta: Quantity,
    note: RequiredText,
    operation_id: Type.Optional(OperationId)
  }),
  answer: InventoryItem
});

/** "sync" follows the system that keeps the company's stock; "deleted" is what there was of an article that is gone. */
export const movementSources = ['initial', 'adjustment', 'invoice', 'storno', 'sync', 'deleted'] as const;

export const StockMovement = Type.Object({
  id: Id,
  at: Instant,
  /** As they were then. */
  item_name: Type.String(),
  sku: Type.String(),
  unit: Type.String(),
  delta: Quantity,
  /** What there was afterwards. */
  quantity: Quantity,
  source: Type.Enum([...movementSources]),
  note: Type.String(),
  invoice_id: nullable(Id),
  /** Empty for movements without an invoice. */
  invoice_number: Type.String(),
  username: Type.String()
});
export type StockMovement = Static<typeof StockMovement>;

/** The newest first, at most 200 of them; `total` counts all. */
export const listStockMovements = endpoint('GET', '/company/:companyId/inventory/transactions', {
  access: company.stock(),
  query: InWarehouse,
  answer: Type.Object({ transactions: Type.Array(StockMovement), total: Type.Integer() })
});
