import { isCorrectionNote, isProforma } from './invoice-types.ts';

type DecidingFields = {
  type: string;
  client_type?: string;
  odobrenje_type?: string;
  period_from?: string;
  posalji_na_crf?: boolean;
};

const always = [
  'client_firm_name',
  'client_address',
  'client_city',
  'client_zip',
  'invoice_date',
  'promet_date',
  'currency'
] as const;

type RequiredField =
  | (typeof always)[number]
  | 'client_pib'
  | 'avans_payment_date'
  | 'tax_exemption_reason'
  | 'broj_ugovora'
  | 'source_invoices'
  | 'period_from'
  | 'period_to';

/** What has to stand in an invoice beside its lines. `isExempt` says that the law frees them from tax. */
export function requiredFields(invoice: DecidingFields, { isExempt }: { isExempt: boolean }) {
  const required: RequiredField[] = [...always];
  if (invoice.client_type !== 'individual') required.push('client_pib');
  if (invoice.type === '386') required.push('avans_payment_date');
  if (isCorrectionNote(invoice.type)) {
    const { odobrenje_type: kind = invoice.period_from ? 'period' : 'invoices' } = invoice;
    required.push(
      ...(kind === 'period' ? (['period_from', 'period_to'] as const) : ['source_invoices' as const])
    );
  }
  if (isProforma(invoice.type)) return required;
  // A tax document names the article of the law, and one for the central register its contract.
  if (isExempt) required.push('tax_exemption_reason');
  if (invoice.posalji_na_crf) required.push('broj_ugovora');
  return required;
}
