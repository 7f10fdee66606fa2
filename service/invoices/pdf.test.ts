import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { createInvoice, getInvoicePdf } from '#contract/invoices.ts';
import { useService } from '../core/service.double.ts';

const { person, address } = useService();

test('the PDF of an invoice says what the service has computed, whole letters included', async () => {
  const { call, companyId, headers } = await person('milica.saric', 'Sava Oprema');
  const { id, invoice_number: number } = await call(createInvoice, {
    body: {
      operation_id: 'pdf-invoice',
      invoice: {
        type: '380',
        invoice_date: '2026-03-02',
        promet_date: '2026-03-02',
        currency: 'RSD',
        client_firm_name: 'Đorđević Čačak šćž',
        client_pib: '107215942',
        client_address: 'Žitna 1',
        client_city: 'Topola',
        client_zip: '34310'
      },
      items: [
        {
          name: 'Servis',
          jm_price: 33.335,
          quantity: 3,
          jm: 'H87',
          tax_category: 'S20',
          tax: '20',
          discount_pct: ''
        }
      ]
    }
  });
  const path = getInvoicePdf.path.replace(':companyId', companyId).replace(':invoiceId', id);
  const answer = await fetch(`${address()}/v1${path}`, { headers });
  expect(answer.headers.get('content-type')).toBe('application/pdf');
  const input = new Uint8Array(await answer.arrayBuffer());
  const text = execFileSync('pdftotext', ['-layout', '-', '-'], { input, encoding: 'utf8' });
  for (const words of [number, 'Đorđević Čačak šćž', 'kom', '120,01 RSD']) expect(text).toContain(words);
});
