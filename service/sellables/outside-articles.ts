import type { Sellable } from '#contract/sellables.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import { normalizeUnitCode } from '#domain/units.ts';
import type { Database } from '../core/database.ts';
import { insertSellable, recordOf } from './handlers.ts';

/** An article as another system has it. */
export type OutsideArticle = { code: string; name: string; unit: string; price: number; tax: string };

/**
 * Brings a company's catalogue up to date with another system's, article by article. Its code says which one it is, and
 * what that system doesn't tell stays as it is here. With `addsOnly` the known ones are left to whoever leads them.
 */
export function articleKeeper(db: Database, companyId: string, { addsOnly = false } = {}) {
  const { currency } = db.one<{ currency: string }>(
    'SELECT default_currency AS currency FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  return ({ code, name, unit, price, tax }: OutsideArticle) => {
    const told = {
      company_id: companyId,
      sifra: code,
      name,
      jm: normalizeUnitCode(unit),
      jm_price: price,
      currency,
      tax,
      tax_category: taxCategoryForRate(tax)
    };
    const known = db.one<Sellable>(
      'SELECT * FROM sellables WHERE company_id = :companyId AND sifra = :code ORDER BY id LIMIT 1',
      { companyId, code }
    );
    if (!known) return void insertSellable(db, told);
    if (addsOnly) return;
    const changes = recordOf({ ...known, ...told });
    const isChanged = Object.entries(changes).some(
      ([field, value]) => known[field as keyof Sellable] !== value
    );
    if (isChanged) db.updateVersion('sellables', known.id, known.version, changes);
  };
}
