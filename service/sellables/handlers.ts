import { v7 as newId } from 'uuid';
import {
  addSellable,
  changeSellable,
  deleteSellable,
  listSellables,
  type Sellable
} from '#contract/sellables.ts';
import type { Body } from '#contract/endpoint.ts';
import { exact, toNumber } from '#domain/money.ts';
import { allowedTaxRates, defaultTaxCategory, isRateOf, readTaxCategory } from '#domain/tax.ts';
import { isTold, userIdOf, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { readRows } from '../core/pieces.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import './tables.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'sellable.deleting': { sellableId: string; userId?: string };
  }
}

/** How much there is of an article is for whoever may see the stock. */
const showTo = (company: CompanyAccess) => (sellable: Sellable) =>
  isTold(company, 'stock:read') ? sellable : { ...sellable, stock_quantity: null };

handleSlowly(listSellables, async ({ db, company }) => {
  const which = 'company_id = :companyId ORDER BY name, rowid';
  const sellables = await readRows<Sellable>(
    db,
    { columns: 'sellables.*', table: 'sellables', which },
    { companyId: company.id }
  );
  return sellables.map(showTo(company));
});

handle(addSellable, ({ db, company, body }) => {
  refuseTakenCode(db, company.id, body.sifra ?? '', 'sifra');
  return showTo(company)(findSellable(db, company.id, insertSellable(db, body)));
});

/** By its code an article is known in the warehouse and to other systems. Many have none. `field` is where it was written. */
export function refuseTakenCode(db: Database, companyId: string, written: string, field: 'sifra' | 'sku') {
  const code = written.trim();
  const isTaken =
    code !== '' &&
    db.one('SELECT 1 FROM sellables WHERE company_id = :companyId AND sifra = :code COLLATE NOCASE', {
      companyId,
      code
    }) !== undefined;
  if (!isTaken) return;
  throw new Refusal(409, 'SKU_TAKEN', `There is an article with the code "${code}" already`, {
    details: { field }
  });
}

export function insertSellable(db: Database, form: Body<typeof addSellable>) {
  const id = newId();
  db.insert('sellables', { id, company_id: form.company_id, ...recordOf(form) });
  return id;
}

/** What there is in all warehouses. */
export const showStock = (db: Database, id: string, quantity: number | null) =>
  db.update('sellables', id, { stock_quantity: quantity });

handle(changeSellable, ({ db, company, body }) => {
  const stored = findSellable(db, company.id, body.id);
  const changes = recordOf({ ...stored, ...body });
  if (changes.sifra !== stored.sifra) refuseTakenCode(db, company.id, changes.sifra ?? '', 'sifra');
  db.updateVersion('sellables', stored.id, body.version ?? stored.version, changes);
  return showTo(company)(findSellable(db, company.id, stored.id));
});

handle(deleteSellable, ({ db, company, body, caller }) => {
  const { id } = findSellable(db, company.id, body.item_id);
  emit(db, 'sellable.deleting', { sellableId: id, userId: userIdOf(caller) });
  db.run('DELETE FROM sellables WHERE id = :id', { id });
});

/** What the form leaves open takes the usual value. */
export function recordOf({
  name,
  sifra = '',
  type = 'proizvod',
  jm,
  jm_price,
  currency,
  tax_category = defaultTaxCategory,
  tax
}: Body<typeof addSellable>) {
  const category = readTaxCategory(tax_category);
  if (!category) throw new Refusal(422, 'TAX_CATEGORY_UNKNOWN', `There is no tax category "${tax_category}"`);
  const rate = String(tax ?? allowedTaxRates(category)[0]);
  if (!isRateOf(category, rate)) {
    throw new Refusal(422, 'TAX_RATE_INVALID', `${rate}% is no rate of the category ${category}`);
  }
  return {
    name: name.trim(),
    sifra: sifra.trim(),
    type,
    jm: jm.trim(),
    jm_price,
    currency: currency || 'RSD',
    tax_category: category,
    // Written with a comma, it would be no number to whoever reads it.
    tax: String(toNumber(exact(rate)))
  };
}

function findSellable(db: Database, companyId: string, id: string) {
  const sellable = db.one<Sellable>('SELECT * FROM sellables WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });
  if (!sellable) throw notFound('This article');
  return sellable;
}
