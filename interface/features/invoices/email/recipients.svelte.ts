import { getInvoiceDocument, mailInvoice, type InvoiceDetail, type InvoiceForm } from '#contract/invoices.ts';
import type { MailPerson } from '#contract/email.ts';
import { listPartners } from '#contract/partners.ts';
import { isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { findMatchingPartner } from '../drafts/partner-match.ts';
import { readContents } from '../viewer/contents.ts';
import { classifyEmailStatus, type EmailDeliveryState } from './delivery-state.ts';

export type Copy = 'signed' | 'plain';

/** Who gets an invoice by e-mail, and which copy of it. */
export class InvoiceMail {
  recipients = $state.raw<MailPerson[]>([]);
  result = $state<EmailDeliveryState>();
  /** How it went for each of them. */
  results = $state.raw<{ email: string; state: EmailDeliveryState }[]>([]);
  /** There is none to choose from while nobody has signed the invoice. */
  copy = $state<Copy>();
  readonly #invoice: InvoiceDetail;
  #copyCheck = Promise.resolve();
  /** The same for the same people: a repetition sends no second mail, and who was added gets his. */
  #operation = { recipients: this.recipients, copy: this.copy, id: crypto.randomUUID() };

  constructor(invoice: InvoiceDetail, copy?: Copy) {
    this.#invoice = invoice;
    this.copy = copy;
  }

  /** Whoever has signed an invoice means to send the signed copy. */
  proposeSignedCopy(signal: AbortSignal) {
    if (!this.copy) this.#copyCheck = this.#findSignedCopy(signal);
    // Its failure shows where it matters: when the mail is sent.
    return this.#copyCheck.catch(() => {});
  }

  async #findSignedCopy(signal?: AbortSignal) {
    const params = { invoiceId: this.#invoice.id };
    const { attachments } = await apiClient.call(getInvoiceDocument, { params, signal });
    if (attachments.some(({ is_signed_copy: isSigned }) => isSigned)) this.copy ??= 'signed';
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

  /** Back to those who have nothing yet: perhaps their address was mistyped. */
  startAgain = () => {
    const missed = this.results.filter(({ state }) => state === 'failed').map(({ email }) => email);
    this.recipients = this.recipients.filter(({ email }) => missed.includes(email));
    this.result = undefined;
  };

  async send() {
    await this.#copyCheck.catch(() => (this.#copyCheck = this.#findSignedCopy()));
    const { recipients, copy } = this;
    if (recipients !== this.#operation.recipients || copy !== this.#operation.copy) {
      this.#operation = { recipients, copy, id: crypto.randomUUID() };
    }
    const answer = await apiClient.call(mailInvoice, {
      params: { invoiceId: this.#invoice.id },
      body: { operation_id: this.#operation.id, recipients, signed_copy: copy === 'signed' }
    });
    this.results = answer.recipients.map((recipient) => ({
      email: recipient.email,
      state: classifyEmailStatus(recipient)
    }));
    this.result = classifyEmailStatus(answer);
  }
}
