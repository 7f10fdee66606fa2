import { mailInvoice, type InvoiceDetail, type InvoiceForm } from '#contract/invoices.ts';
import { listPartners } from '#contract/partners.ts';
import { isEmail } from '#domain/accounts.ts';
import { isCancelled, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { findMatchingPartner } from '../drafts/partner-match.ts';
import { readContents } from '../viewer/contents.ts';
import { classifyEmailStatus, type EmailDeliveryState } from './delivery-state.ts';

export type Recipient = { name?: string; email: string };

/** Who gets an invoice by e-mail. */
export class InvoiceMail {
  recipients = $state.raw<Recipient[]>([]);
  /** The address that is being typed. */
  typed = $state('');
  fault = $state<PlainMessageKey>();
  result = $state<EmailDeliveryState>();
  readonly #invoice: InvoiceDetail;
  /** The same for the same people: a repetition sends no second mail, and who was added gets his. */
  #operation = { recipients: this.recipients, id: crypto.randomUUID() };

  constructor(invoice: InvoiceDetail) {
    this.#invoice = invoice;
  }

  /** Proposes the buyer, whose address stands on the invoice or in the register of partners. */
  async proposeBuyer(signal: AbortSignal) {
    const form = readContents(this.#invoice)?.invoice;
    if (!form) return;
    const buyer = form.client_email
      ? { name: form.client_firm_name, email: form.client_email }
      : await this.#findPartner(form, signal);
    if (buyer?.email && this.recipients.length === 0) this.recipients = [buyer];
  }

  async #findPartner(form: InvoiceForm, signal: AbortSignal) {
    try {
      const partners = await apiClient.call(listPartners, { signal });
      const partner = findMatchingPartner(partners, {
        pib: form.client_pib,
        mb: form.client_mb,
        jmbg: form.client_jmbg,
        buyerName: form.client_firm_name
      });
      return partner && { name: partner.contact_person || partner.firm_name, email: partner.email };
    } catch (error) {
      // The address can be typed.
      if (!isCancelled(error)) console.error('Failed to fetch partners:', error);
    }
  }

  /** Answers whether the typed address, if there is one, is among the recipients now. */
  addTyped() {
    const email = this.typed.trim();
    if (!email) return true;
    this.fault = isEmail(email) ? undefined : 'invoices.email.checkAddress';
    if (this.fault) return false;
    if (!this.recipients.some((known) => known.email === email)) {
      this.recipients = [...this.recipients, { email }];
    }
    this.typed = '';
    return true;
  }

  remove(recipient: Recipient) {
    this.recipients = this.recipients.filter((other) => other !== recipient);
  }

  async send() {
    const { recipients } = this;
    if (recipients !== this.#operation.recipients) this.#operation = { recipients, id: crypto.randomUUID() };
    const answer = await apiClient.call(mailInvoice, {
      params: { invoiceId: this.#invoice.id },
      body: { operation_id: this.#operation.id, recipients }
    });
    this.result = classifyEmailStatus(answer);
  }
}
