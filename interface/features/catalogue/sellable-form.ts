import type { Sellable } from '#contract/sellables.ts';
import type { Region } from '#contract/shapes.ts';
import { allowedTaxRates, categoryOfRate, defaultTaxCategory } from '#domain/tax.ts';
import { defaultUnit, normalizeUnitCode } from '#domain/units.ts';
import { readTypedNumber, writeTypedNumber } from '#core/typed-number.ts';

/** An article while it is typed: numbers are texts until they can be read. */
export type SellableForm = Pick<Sellable, 'name' | 'sifra' | 'type' | 'jm' | 'currency' | 'tax_category'> & {
  price: string;
  tax: string;
};
export type SellableFault = { field: keyof SellableForm; text: FaultText };
type FaultText =
  | `sellables.${'nameRequired' | 'codeRequired' | 'priceRequired' | 'unitRequired' | 'vatRateInvalidEu'}`
  | 'inventoryPage.errors.skuTaken';

export function newSellableForm(region: Region, currency: string): SellableForm {
  const isEu = region === 'eu';
  return {
    name: '',
    sifra: '',
    type: 'usluga',
    jm: isEu ? '' : defaultUnit,
    price: '',
    currency,
    tax_category: isEu ? categoryOfRate(0) : defaultTaxCategory,
    tax: isEu ? '' : (allowedTaxRates(defaultTaxCategory)[0] ?? '')
  };
}

export const formOf = ({ jm_price: price, ...article }: Sellable, region: Region): SellableForm => ({
  name: article.name,
  sifra: article.sifra,
  type: article.type,
  jm: region === 'eu' ? article.jm : normalizeUnitCode(article.jm),
  price: writeTypedNumber(price),
  currency: article.currency,
  tax_category: article.tax_category,
  tax: article.tax
});

/** Other countries have rates of their own, so that of a company abroad is typed. */
export function isForeignRate(text: string) {
  const rate = readTypedNumber(text);
  return rate !== undefined && rate >= 0 && rate <= 100;
}

/** The first thing that is wrong with the form. */
export function findSellableFault(form: SellableForm, region: Region): SellableFault | undefined {
  if (!form.name.trim()) return { field: 'name', text: 'sellables.nameRequired' };
  if (!form.sifra.trim()) return { field: 'sifra', text: 'sellables.codeRequired' };
  if ((readTypedNumber(form.price) ?? -1) < 0) return { field: 'price', text: 'sellables.priceRequired' };
  if (!form.jm.trim()) return { field: 'jm', text: 'sellables.unitRequired' };
  if (region === 'eu' && !isForeignRate(form.tax)) {
    return { field: 'tax', text: 'sellables.vatRateInvalidEu' };
  }
}

/** The record as the service takes it, of a form without fault. */
export function recordOf({ price, ...form }: SellableForm, region: Region) {
  const rate = readTypedNumber(form.tax) ?? 0;
  return {
    ...form,
    name: form.name.trim(),
    sifra: form.sifra.trim(),
    jm: form.jm.trim(),
    jm_price: readTypedNumber(price) ?? 0,
    ...(region === 'eu' && { tax: String(rate), tax_category: categoryOfRate(rate) })
  };
}
