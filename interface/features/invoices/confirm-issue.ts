import { isProforma } from '#domain/invoice-types.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { writeMoney } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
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

function doubtsAtHome({ form, buyer, isDueTooEarly, goesToExchange, lacksAccount }: DomesticInvoice) {
  const expectsExchange = buyer.exchangeStatus === 'no_sef' && !isProforma(form.type);
  return [
    lacksAccount && translate('invoices.form.pendingNoAccount'),
    isDueTooEarly && translate('invoices.dueBeforeIssueInline'),
    expectsExchange && translate('invoices.form.pendingNotOnExchange'),
    goesToExchange && translate('invoices.form.pendingExchange')
  ];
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
