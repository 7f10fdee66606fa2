import type { PeppolDocument, PeppolStatus } from '#contract/peppol.ts';
import { participantSchemes } from '#domain/peppol.ts';
import { countryName } from '#components/select/countries.ts';
import { formatDate, formatMoney } from '#core/format.ts';
import { getIntlLocale, translate } from '#core/language.svelte.ts';

/** What has to be done before invoices can be sent; nothing once they can. */
export function nextStep({ connection, provider }: PeppolStatus) {
  if (!provider.configured) return 'provider';
  if (!connection.id || !connection.participant_scheme || !connection.participant_id) return 'participant';
  if (connection.status !== 'active') return 'activation';
}

export const connectionState = ({ connection, provider }: PeppolStatus) =>
  provider.configured ? connection.status || 'not_configured' : 'provider_required';

/** What has come is in the books only once a person has checked and imported it. */
export const statusText = ({
  status,
  awaits_review: awaits
}: Pick<PeppolDocument, 'status' | 'awaits_review'>) =>
  translate(awaits ? 'peppol.awaitsReview' : `peppol.statuses.${status}`);

export const writeDay = (day: string) => formatDate(day) || '-';

export function writeAmount({ amount, currency }: Partial<Pick<PeppolDocument, 'amount' | 'currency'>>) {
  if (!currency) return '-';
  const known = formatMoney({ amount: amount ?? 0, currency });
  // Not every network partner writes a currency as it should.
  return known ?? `${Number(amount ?? 0).toFixed(2)} ${currency}`;
}

export const counterpartyOf = (document: PeppolDocument) =>
  document.direction === 'inbound'
    ? `${document.sender_scheme}:${document.sender_id}`
    : `${document.receiver_scheme}:${document.receiver_id}`;

/** "Slovenija, PDV broj". */
export function schemeLabel(code: string) {
  const scheme = participantSchemes.find((known) => known.code === code);
  if (!scheme) return code;
  const name = scheme.name || translate('peppol.taxNumber');
  return scheme.country ? `${countryName(scheme.country, getIntlLocale())}, ${name}` : name;
}

/** Under what name the service sends a file: in any letters, else in plain ones. */
export function sentFileName(disposition: unknown) {
  const header = typeof disposition === 'string' ? disposition : '';
  const [, encoded] = /filename\*=UTF-8''([^;]+)/i.exec(header) ?? [];
  const [, plain] = /filename="([^"]+)"/i.exec(header) ?? [];
  try {
    return encoded ? decodeURIComponent(encoded.trim()) : plain;
  } catch {
    return plain;
  }
}
