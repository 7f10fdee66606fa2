type DocumentTitles = Partial<
  Record<'invoice' | 'advanceInvoice' | 'creditNote' | 'debitNote' | 'proforma', string>
>;

/** What a document calls itself. Lists know some documents by two types, of which the raw one says more. */
export function invoiceDocumentTitle(
  { type, raw_type: rawType }: { type?: unknown; raw_type?: unknown },
  titles: DocumentTitles
): string {
  const types = [type, rawType]
    .map((value) =>
      String(value ?? '')
        .trim()
        .toLowerCase()
    )
    .filter(Boolean);
  const endsIn = (code: string) => types.some((value) => value.endsWith(code));
  if (types.some((value) => value === 'p380' || value === 'fp380')) return titles.proforma ?? '';
  const title =
    (endsIn('381') && titles.creditNote) ||
    (endsIn('383') && titles.debitNote) ||
    (endsIn('386') && titles.advanceInvoice);
  return title || titles.invoice || '';
}
