import type { InvoiceItem } from '#contract/invoices.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';
import { foldText } from '#domain/search-text.ts';

/** How the names of lines begin their telling words. Services come first: "servis prese" is no press. */
const signs: [ExpenseCategory, RegExp][] = [
  ['maintenance', /\b(servis|montaz|odrzavanj|popravk|ispitivanj)/],
  ['transport', /\b(prevoz|transport|dostav|utovar|istovar)/],
  ['professional_services', /\b(poslovnih knjiga|knjigovodstv|zavrsnog racuna|advokat|savetovanj)/],
  ['marketing', /\b(reklam|oglas|marketing)/],
  ['rent', /\bzakup/],
  ['telecom', /\b(internet|telefon|mobiln)/],
  ['utilities', /\b(elektricna energija|struja|grejanj|komunaln)/],
  ['fuel', /\b(goriv|dizel|benzin)/],
  ['office', /\b(papir|toner|kancelarij|prirucnik)/],
  ['equipment', /\b(pres[ae]\b|pump|vitrin|masin|racunar|ormar|kondenzacion)/],
  ['materials', /\b(ulje|crevo|celicn|lim\b|konstrukcij|cement|blok|pesak|kabl|dask|palet|kutij|folij|trak)/],
  ['goods', /\b(jabuk|krusk|sok\b)/]
];

/**
 * What a received invoice was spent on; empty where its lines don't tell. The dearest line that does decides for the
 * whole invoice.
 */
export function expenseCategoryOf(items: Pick<InvoiceItem, 'name' | 'total'>[]): ExpenseCategory | '' {
  const names = items.toSorted((a, b) => b.total - a.total).map(({ name }) => foldText(name));
  for (const name of names) {
    const found = signs.find(([, sign]) => sign.test(name));
    if (found) return found[0];
  }
  return '';
}
