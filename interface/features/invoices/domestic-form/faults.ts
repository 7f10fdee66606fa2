import { isCorrectionNote, isProforma } from '#domain/invoice-types.ts';
import { currentRegion } from '#core/addresses.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import type { DomesticForm } from './form-record.ts';

type Faults = Partial<Record<keyof DomesticForm, PlainMessageKey>>;

/** What keeps the form from becoming an invoice, by field. */
export function findFormFaults(form: DomesticForm, { needsExemption }: { needsExemption: boolean }): Faults {
  const required: (keyof DomesticForm)[] = [
    'client_firm_name',
    'client_address',
    'client_city',
    'client_zip',
    'invoice_date',
    'promet_date',
    'currency'
  ];
  if (form.type === '386') required.push('avans_payment_date');
  if (needsExemption) required.push('tax_exemption_reason');
  if (form.client_type === 'legal') required.push('client_pib');
  if (form.odobrenje_type === 'period' && isCorrectionNote(form.type)) {
    required.push('period_from', 'period_to');
  }
  const faults: Faults = {};
  for (const field of required) {
    if (!String(form[field]).trim()) faults[field] = 'invoices.fieldRequired';
  }
  if (form.posalji_na_crf && !form.broj_ugovora.trim() && !isProforma(form.type)) {
    faults.broj_ugovora = 'invoices.mustEnterContractNumber';
  }
  return { ...findNumberFaults(form), ...faults };
}

/** Abroad, tax and personal numbers have other forms. */
function findNumberFaults({ client_type: type, client_pib: pib, client_jmbg: jmbg }: DomesticForm): Faults {
  if (currentRegion() === 'eu') return {};
  if (type === 'legal') return /^(\d{9}|\d{12})$/.test(pib) ? {} : { client_pib: 'invoices.pibMustBe9or12' };
  if (!jmbg) return {};
  if (!/^\d+$/.test(jmbg)) return { client_jmbg: 'invoices.jmbgDigitsOnly' };
  return jmbg.length === 13 ? {} : { client_jmbg: 'invoices.jmbgMustBe13' };
}
