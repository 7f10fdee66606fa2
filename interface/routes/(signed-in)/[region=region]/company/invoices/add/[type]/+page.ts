import { error } from '@sveltejs/kit';
import { readInvoiceType } from '#features/invoices/index.ts';

export function load({ params }) {
  const type = readInvoiceType(params.type);
  if (!type) error(404, 'errors.pageNotFound');
  return { type };
}
