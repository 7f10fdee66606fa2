import {
  sendPeppolInvoice,
  validateInvoiceRecipient,
  type PeppolInvoice,
  type PeppolRecipientCheck,
  type PeppolSendRequest
} from '#contract/peppol.ts';
import { taxParticipant } from '#domain/peppol.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { explainFailure } from './failures.ts';
import type { PeppolStore } from './peppol.svelte.ts';

type Request = Omit<PeppolSendRequest, 'idempotency_key'>;
const empty: Request = { invoice_id: '', receiver_scheme: '', receiver_id: '' };

/** An invoice on its way to a participant, who has to be able to take it. */
export class SendForm {
  isOpen = $state(false);
  request = $state<Request>({ ...empty });
  check = $state.raw<'' | 'checking' | 'valid' | 'invalid'>('');
  message = $state('');
  result = $state.raw<PeppolRecipientCheck>();
  invoice = $state.raw<PeppolInvoice>();

  readonly #page: PeppolStore;
  /** For whom the last check was made. */
  #checked = $state('');
  /** The receiver that was found by the buyer's tax number. */
  #proposed = '';
  #operation = new Operation<Request>();
  #wish = '';

  constructor(page: PeppolStore) {
    this.#page = page;
  }

  readonly #receiver = $derived(`${this.request.receiver_scheme}:${this.request.receiver_id}`);
  /** A check says nothing of another receiver. */
  readonly isCurrent = $derived(this.#checked === this.#receiver);
  readonly isChecked = $derived(this.check === 'valid' && this.isCurrent);

  open = () => {
    this.isOpen = true;
  };

  /** Most buyers are found under their tax number, which stands on the invoice. */
  choose = ({
    client_country: country,
    client_pib: pib
  }: Pick<PeppolInvoice, 'client_country' | 'client_pib'>) => {
    const buyer = taxParticipant(country, pib);
    // What was put here for another invoice must not get this one; what the user has typed stays.
    if (!buyer && this.#receiver !== this.#proposed) return;
    Object.assign(this.request, { receiver_scheme: buyer?.scheme ?? '', receiver_id: buyer?.id ?? '' });
    this.#proposed = this.#receiver;
  };

  checkReceiver = async () => {
    const { receiver_scheme: scheme, receiver_id: id } = this.request;
    this.#checked = this.#receiver;
    this.result = undefined;
    this.message = '';
    if (!scheme.trim() || !id.trim()) return this.#refuse(translate('peppol.send.recipientRequired'));
    this.check = 'checking';
    const asked = this.#receiver;
    const isOutdated = () => this.#receiver !== asked || this.#checked !== asked;
    try {
      const result = await apiClient.call(validateInvoiceRecipient, { query: { scheme, id } });
      if (isOutdated()) return;
      this.result = result;
      if (result.can_receive) this.check = 'valid';
      else this.#refuse(translate(`peppol.send.${result.reason || 'recipientUnavailable'}`));
    } catch (error) {
      if (!isOutdated()) this.#refuse(explainFailure(error));
    }
  };

  #refuse(message: string) {
    this.check = 'invalid';
    this.message = message;
  }

  send = async () => {
    if (!this.isChecked) return reportError('peppol.send.recipientRequired');
    const request = $state.snapshot(this.request);
    // Whoever has changed the invoice or the receiver wants something else, whatever has become of the first wish.
    const wish = JSON.stringify(request);
    if (wish !== this.#wish) this.#operation = new Operation();
    this.#wish = wish;
    const isSent = await this.#page.work('send', () =>
      this.#operation.send(request, (body, idempotency_key) =>
        apiClient.call(sendPeppolInvoice, { body: { ...body, idempotency_key } })
      )
    );
    if (!isSent) return;
    this.isOpen = false;
    this.request = { ...empty };
    this.invoice = undefined;
    this.check = '';
    this.#checked = '';
    this.result = undefined;
    this.#page.view = 'documents';
    reportSuccess('peppol.messages.invoiceQueued');
    await Promise.all([this.#page.loadStatus(), this.#page.documents.restart()]);
  };
}
