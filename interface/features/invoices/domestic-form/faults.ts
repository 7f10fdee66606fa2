import { requiredFields } from '#domain/required-fields.ts';
import { currentRegion } from '#core/addresses.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import type { DomesticForm } from './form-record.ts';

type Faults = Partial<Record<keyof DomesticForm, PlainMessageKey>>;

/** What keeps the form from becoming an invoice, by field. */
export function findFormFaults(form: DomesticForm, options: { isExempt: boolean }): Faults {
  const faults: Faults = {};
  for (const field of requiredFields(form, options)) {
    if (field === 'source_invoices') {
      if (form.odobrenje_docs.length === 0) faults.odobrenje_docs = 'invoices.form.sourceRequired';
    } else if (!form[field].trim()) {
      faults[field] =
        field === 'broj_ugovora' ? 'invoices.mustEnterContractNumber' : 'invoices.fieldRequired';
    }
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
