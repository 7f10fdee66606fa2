import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import type { DocumentPanelType } from './panel.ts';
import type { DocumentRecord } from './record.ts';

const invoiceKinds: Record<string, PlainMessageKey> = {
  '380': 'preview.titles.invoice',
  '381': 'preview.titles.creditNote',
  '383': 'preview.titles.debitNote',
  '386': 'preview.titles.advance',
  p380: 'preview.titles.proforma'
};

const kinds: Partial<Record<DocumentPanelType, PlainMessageKey>> = {
  sales_invoice: 'preview.titles.invoice',
  purchase_invoice: 'preview.titles.invoice',
  draft_invoice: 'preview.titles.draft',
  despatch_advice: 'preview.titles.despatch',
  despatch_advice_out: 'preview.titles.despatch',
  receipt_advice: 'preview.titles.receipt'
};

/** "Faktura 2025-0198"; a file has its own name. */
export function titleOf(item: DocumentRecord, type: DocumentPanelType) {
  const kind = kinds[type];
  if (!kind || item.name) return item.name || translate('preview.document');
  const number = item.invoice_number ?? item.external_id ?? item.number;
  if (typeof number !== 'string' || !number) return translate(kind);
  return `${translate(invoiceKinds[item.type ?? ''] ?? kind)} ${number}`;
}
