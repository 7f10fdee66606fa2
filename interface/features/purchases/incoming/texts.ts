import { translate } from '#core/language.svelte.ts';
import type { PlainMessageKey } from '#core/failures.ts';

const warnings: Record<string, PlainMessageKey> = {
  currency_rsd_requires_review_for_foreign_invoice: 'invoices.incomingImport.warnings.currencyRsd',
  supplier_identity_missing_duplicate_check_limited: 'invoices.incomingImport.warnings.supplierMissing',
  extracted_supplier_matches_buyer_check_parties: 'invoices.incomingImport.warnings.supplierMatchesBuyer',
  no_line_items_extracted: 'invoices.incomingImport.warnings.noItems',
  amount_to_pay_contradicts_total: 'invoices.incomingImport.warnings.payable',
  low_extraction_confidence: 'invoices.incomingImport.warnings.lowConfidence'
};

/** What the user should know of how a document was read: a code of the service, or words. */
export function candidateWarningText(warning: string | null | undefined) {
  const code = (warning ?? '').trim();
  if (code === 'expense_category_needs_review') {
    return `${translate('fiscal.category')}: ${translate('invoices.incomingImport.lowConfidenceHint')}`;
  }
  const known = warnings[code];
  if (known) return translate(known);
  const line = /^line_(\d+)_tax_category_normalized$/.exec(code)?.[1];
  if (line) {
    return translate('invoices.incomingImport.warnings.taxCategory', { values: { number: Number(line) } });
  }
  return /^\w*$/.test(code) ? translate('invoices.incomingImport.warnings.generic') : code;
}

const failures: [RegExp, PlainMessageKey][] = [
  [/limit|quota|ocr usage/, 'invoices.incomingImport.failures.ocrLimit'],
  [/openai|gpt|ai |temporar|timeout|unavailable/, 'invoices.incomingImport.failures.aiUnavailable'],
  [/unsupported|content.?type|mime|format|password|encrypted/, 'invoices.incomingImport.failures.unsupported']
];

/** Why a document could not be read, in the user's language. */
export function candidateFailureText(error: string | null | undefined) {
  const type = /^Written by a customer, as type (\d+)$/.exec(error ?? '')?.[1];
  if (type) return translate('purchases.writtenByCustomer', { values: { type } });
  const text = (error ?? '').toLowerCase();
  const known = failures.find(([words]) => words.test(text));
  return translate(known ? known[1] : 'invoices.incomingImport.failures.unreadable');
}
