type DocumentTone = 'info' | 'accent' | 'warning' | 'success' | 'danger' | 'muted';

const kindsByTone: Record<Exclude<DocumentTone, 'muted'>, string[]> = {
  info: ['invoice', 'bill', 'receipt', 'proforma', 'bank_statement'],
  accent: ['credit_note', 'debit_note', 'contract', 'internal_act', 'decision'],
  warning: ['delivery_note', 'payment_order', 'travel_order'],
  success: ['offer', 'warranty'],
  danger: ['dunning', 'tax_return']
};
const tones = new Map(
  Object.entries(kindsByTone).flatMap(([tone, kinds]) => kinds.map((kind) => [kind, tone as DocumentTone]))
);

/** The colour of a document kind's badge. */
export function documentTypeTone(kind: string | null | undefined): DocumentTone {
  return tones.get(kind ?? '') ?? 'muted';
}
