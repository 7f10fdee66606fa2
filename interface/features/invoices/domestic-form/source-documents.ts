import type { Invoice } from '#contract/invoices.ts';
import { sumOf } from '#domain/money.ts';
import type { DomesticForm } from './form-record.ts';

export type SourceDocumentOption = { value: string; name: string; invoice: Invoice };

/** What a note keeps of an invoice that it corrects. */
export const sourceOf = ({ id, invoice_number, invoice_date }: Invoice) => ({
  id,
  invoice_number,
  invoice_date
});

/** The type of invoice that a credit or debit note of this kind corrects. */
export const correctedType = ({ odobrenje_type: kind }: Pick<DomesticForm, 'odobrenje_type'>) =>
  kind === 'avans' ? '386' : '380';

/** Which of the company's invoices a credit or debit note can name: those of its buyer, once he is known. */
export function listSourceDocuments(
  form: Pick<DomesticForm, 'odobrenje_type' | 'odobrenje_all' | 'client_pib' | 'client_firm_name'>,
  invoices: readonly Invoice[]
): SourceDocumentOption[] {
  if (!form.odobrenje_all) return [];
  const pib = form.client_pib.trim();
  const name = form.client_firm_name.trim().toLowerCase();
  return invoices
    .filter(
      (invoice) =>
        // A draft has no number to name it by.
        invoice.invoice_number &&
        invoice.type === correctedType(form) &&
        ((!pib && !name) ||
          (pib && invoice.client_pib.trim() === pib) ||
          (name && invoice.client_firm_name.trim().toLowerCase() === name))
    )
    .map((invoice) => ({
      value: `${invoice.invoice_number}|${invoice.invoice_date}`,
      name: invoice.invoice_number,
      invoice
    }));
}

/** What is left of these invoices to take off, now that other notes correct them and advances were deducted. */
export function restOf(sources: readonly Invoice[]) {
  const notes = new Map(sources.flatMap(({ links }) => links).map((link) => [link.id, link]));
  return sumOf([
    ...sources.flatMap(({ total_to_pay: payable, avans_summary: advances }) =>
      advances && !advances.is_advance ? [payable, advances.applied_amount] : payable
    ),
    ...[...notes.values()].flatMap(({ is_valid: isValid, amount }) => (isValid ? amount : []))
  ]);
}
