import { isProforma } from '#domain/invoice-types.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { writeMoney } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import type { DomesticInvoice } from './store.svelte.ts';

/** What the user should consider before the invoice is issued; nothing for one without any doubt. */
function pendingMessage({ form, buyer, isDueTooEarly, goesToExchange, lacksAccount }: DomesticInvoice) {
  const expectsExchange = buyer.exchangeStatus === 'no_sef' && !isProforma(form.type);
  return [
    lacksAccount && translate('invoices.form.pendingNoAccount'),
    isDueTooEarly && translate('invoices.dueBeforeIssueInline'),
    expectsExchange && translate('invoices.form.pendingNotOnExchange'),
    goesToExchange && translate('invoices.form.pendingExchange')
  ]
    .filter(Boolean)
    .join(' ');
}

/** What went to the exchange can only be cancelled there, so the user is asked first. */
export async function confirmIssue(invoice: DomesticInvoice) {
  const message = pendingMessage(invoice);
  if (!message) return true;
  const { client_firm_name: buyer, currency } = invoice.form;
  const facts = `${buyer}, ${writeMoney(invoice.advances.deduction.payable, currency)}`;
  return confirmDialog({
    title: translate(invoice.goesToExchange ? 'invoices.form.confirmSend' : 'invoices.form.confirmIssue'),
    message: `${facts}\n${message} ${translate('invoices.doYouWantToContinue')}`,
    cancelText: translate('common.cancel'),
    confirmText: translate('invoices.continueAnyway')
  });
}
