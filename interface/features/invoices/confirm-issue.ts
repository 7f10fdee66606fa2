import { isInvoiceCancelled } from '#domain/invoice-status.ts';
import { isProforma } from '#domain/invoice-types.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { writeMoney } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { restOf } from './domestic-form/source-documents.ts';
import { DomesticInvoice } from './domestic-form/store.svelte.ts';
import type { WrittenInvoice } from './written-invoice.svelte.ts';

/** What the user should consider before the invoice is issued; nothing for one without any doubt. */
function pendingMessage(invoice: WrittenInvoice) {
  return [
    invoice.lacksTax && translate('invoices.form.pendingUntaxed'),
    ...(invoice instanceof DomesticInvoice ? doubtsAtHome(invoice) : [])
  ]
    .filter(Boolean)
    .join(' ');
}

function doubtsAtHome(invoice: DomesticInvoice) {
  const { form, buyer, isDueTooEarly, goesToExchange, lacksAccount } = invoice;
  const expectsExchange = buyer.exchangeStatus === 'no_sef' && !isProforma(form.type);
  return [
    ...doubtsOfNote(invoice),
    lacksAccount && translate('invoices.form.pendingNoAccount'),
    isDueTooEarly && translate('invoices.dueBeforeIssueInline'),
    expectsExchange && translate('invoices.form.pendingNotOnExchange'),
    goesToExchange && translate('invoices.form.pendingExchange')
  ];
}

/** Of a credit or debit note, by the invoices that it corrects. */
function doubtsOfNote({
  form: { type, currency, odobrenje_docs: named },
  corrected,
  lines
}: DomesticInvoice) {
  const cancelled = corrected.filter(isInvoiceCancelled);
  if (cancelled.length > 0) {
    const numbers = cancelled.map(({ invoice_number: number }) => number).join(', ');
    return [translate('invoices.form.pendingSourceCancelled', { values: { numbers } })];
  }
  const isKnown =
    corrected.length === named.length && corrected.every((source) => source.currency === currency);
  const rest = restOf(corrected);
  if (type !== '381' || corrected.length === 0 || !isKnown || lines.totals.total_to_pay <= rest) return [];
  const values = { rest: writeMoney(Math.max(rest, 0), currency) };
  return [translate('invoices.form.pendingOverCredited', { values })];
}

/** What went to the exchange can only be cancelled there, so the user is asked first. */
export async function confirmIssue(invoice: WrittenInvoice) {
  const message = pendingMessage(invoice);
  if (!message) return true;
  const { client_firm_name: buyer, currency } = invoice.form;
  const facts = `${buyer}, ${writeMoney(invoice.advances.deduction.payable, currency)}`;
  const goesToExchange = invoice instanceof DomesticInvoice && invoice.goesToExchange;
  return confirmDialog({
    title: translate(goesToExchange ? 'invoices.form.confirmSend' : 'invoices.form.confirmIssue'),
    message: `${facts}\n${message} ${translate('invoices.doYouWantToContinue')}`,
    cancelText: translate('common.cancel'),
    confirmText: translate('invoices.continueAnyway')
  });
}
