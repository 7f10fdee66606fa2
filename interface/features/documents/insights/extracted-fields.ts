import type { DocumentInsights } from '#contract/drive-search.ts';

export type LineItem = {
  description?: string;
  quantity?: number | null;
  unit?: string | null;
  total?: number | string | null;
};

/** What was read out of one document; every field may be missing or empty. */
export type ExtractedFields = Partial<
  Record<
    | 'currency'
    | 'invoice_number'
    | 'date'
    | 'due_date'
    | 'delivery_date'
    | 'vendor'
    | 'buyer'
    | 'seller_tax_id'
    | 'buyer_tax_id'
    | 'payment_method'
    | 'payment_reference'
    | 'order_reference'
    | 'contract_number'
    | 'contract_type'
    | 'signing_date'
    | 'start_date'
    | 'end_date'
    | 'payment_terms'
    | 'jurisdiction',
    string | null
  > &
    Record<
      'amount' | 'net_total' | 'discount' | 'shipping' | 'total_value' | 'renewal_notice_days',
      number | string | null
    > & { parties: string[] | null; line_items: LineItem[] | null }
>;

export type AiInsights = {
  page_count?: number;
  classification?: { doc_type?: string; category?: string; summary?: string };
  extracted_data?: ExtractedFields;
  /** In older records. */
  extracted?: ExtractedFields;
};

/** The service reads a document by the fields of its search; its own ones lie beside them. */
export function toInsights({ extracted, extracted_data }: DocumentInsights): AiInsights {
  const read = Object.entries({ ...extracted, ...extracted_data }).filter(([, value]) =>
    Array.isArray(value) ? value.length > 0 : value !== '' && value !== null
  );
  const { doc_type, doc_date, category, summary, currency, ...fields } = Object.fromEntries(read) as Record<
    string,
    string | undefined
  >;
  const { invoice_number: number, ...others } = fields;
  return {
    classification: { doc_type, category, summary },
    extracted_data: {
      ...(doc_date && { date: doc_date }),
      ...(number && { [doc_type === 'contract' ? 'contract_number' : 'invoice_number']: number }),
      ...others,
      ...(Object.keys(fields).length > 0 && { currency })
    }
  };
}
