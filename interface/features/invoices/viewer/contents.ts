import type { InvoiceDetail, InvoiceDraftData } from '#contract/invoices.ts';
import type { Region } from '#contract/shapes.ts';
import { fromBinary } from '#core/binary-text.ts';
import { computeAdvanceDeduction } from '#domain/advances.ts';
import { computeTotals, shownRounding } from '#domain/invoice-lines.ts';
import { sumOf } from '#domain/money.ts';

/** The form and lines of a loaded invoice. Fails when they can't be read. */
export const parseContents = ({ request_data: data }: Pick<InvoiceDetail, 'request_data'>) =>
  JSON.parse(fromBinary(data)) as InvoiceDraftData;

/** The same for viewers: nothing while the contents aren't loaded, or when they can't be read. */
export function readContents({ request_data: data }: Partial<InvoiceDetail>) {
  if (!data) return undefined;
  try {
    return parseContents({ request_data: data });
  } catch (error) {
    console.warn('The contents of an invoice could not be read:', error);
    return undefined;
  }
}

/** The way from the lines to the amount. */
export function sumUp({ invoice, items, stated }: InvoiceDraftData, region: Region) {
  if (stated) {
    const deducted = sumOf((invoice.applied_advances ?? []).map(({ total }) => total));
    return {
      groups: stated.groups,
      deducted,
      alreadyPaid: sumOf([stated.prepaid, -deducted]),
      rounding: shownRounding(stated, invoice.currency)
    };
  }
  const totals = computeTotals(items, {
    isDomestic: region === 'rs' && !invoice.is_foreign,
    averageDiscount: invoice.is_foreign ? invoice.average_discount : undefined
  });
  const advances = (invoice.applied_advances ?? []).map((advance) => ({
    ...advance,
    price: advance.price ?? 0,
    tax: advance.tax ?? 0
  }));
  const { groups, deducted } = computeAdvanceDeduction(totals.total_to_pay, totals.groups, advances);
  return { groups, deducted, alreadyPaid: 0, rounding: 0 };
}

/** The company at the other end, as the invoice names it. */
export function otherParty(contents: InvoiceDraftData | undefined, invoice: Partial<InvoiceDetail>) {
  const form = contents?.invoice;
  const seller = invoice.sales_type === 'purchase' ? form?.seller : undefined;
  const address = seller ?? {
    address: form?.client_address,
    zip: form?.client_zip,
    city: form?.client_city
  };
  return {
    name: invoice.client_firm_name ?? '',
    address: [address.address, [address.zip, address.city].filter(Boolean).join(' ')]
      .filter(Boolean)
      .join(', '),
    pib: invoice.client_pib ?? '',
    mb: invoice.client_mb ?? ''
  };
}
