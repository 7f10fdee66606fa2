import { translate } from '#core/language.svelte.ts';
import type { DomesticForm } from './form-record.ts';

type Kind = Pick<DomesticForm, 'odobrenje_type'>['odobrenje_type'];

/** What the form says while an invoice is new. */
export const newInvoiceWords = {
  legal: () => translate('invoices.form.legalEntity'),
  individual: () => translate('invoices.form.individual'),
  saved: () => translate('invoices.savedItemLabel'),
  savedTip: () => translate('invoices.savedToCatalogTip'),
  noSourceDocuments: () => translate('invoices.noSourceDocsAdded'),
  noMatch: () => translate('common.noResults'),
  noneRegistered: (kind: Kind) =>
    translate(kind === 'avans' ? 'invoices.noRegisteredAvans' : 'invoices.noRegisteredInvoices'),
  buyerFirst: (kind: Kind) =>
    translate(kind === 'avans' ? 'invoices.selectBuyerForAvans' : 'invoices.selectBuyerForInvoices')
};
export type FormWords = typeof newInvoiceWords;

/** A stored invoice is changed in Serbian, whatever the language of the workspace. */
export const storedInvoiceWords: FormWords = {
  legal: () => 'Pravno lice',
  individual: () => 'Fizičko lice',
  saved: () => 'Sačuvano',
  savedTip: () => 'Sačuvano u katalog',
  noSourceDocuments: () => 'Još nema dodatih dokumenata. Unesite broj fakture iznad i kliknite "Dodaj".',
  noMatch: () => 'Nema rezultata za pretragu',
  noneRegistered: (kind) =>
    `Nema ${kind === 'avans' ? 'registrovanih avansa' : 'registrovanih faktura'} za izabranog kupca na E-fakturi.`,
  buyerFirst: (kind) =>
    `Prvo izaberite kupca da bi se prikazale njegove ${kind === 'avans' ? 'registrovane avanse' : 'registrovane fakture'}.`
};
