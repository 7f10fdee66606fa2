import { expect, test } from 'vitest';
import { changeInvoiceStyle } from '#contract/invoice-style.ts';
import { getCompanyData } from '#contract/company.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();

test('a style is kept with the company, and only in forms that the templates can read', async () => {
  const { call } = await person('milica.saric', 'Sava Oprema');
  const { version } = await call(getCompanyData);
  const style = { template_id: 'studio', font_family: 'merriweather', accent_color: '#A03030' } as const;
  const saved = await call(changeInvoiceStyle, { body: { style, version } });
  expect(saved.invoice_style).toEqual(style);
  expect(await call(getCompanyData)).toEqual(saved);

  expect(await call(changeInvoiceStyle, { body: { style: {}, version } })).toMatchObject({
    code: 'VERSION_CONFLICT'
  });
  for (const wrong of [
    { accent_color: 'red' },
    { header_image: 'https://example.com/logo.png' },
    { header_image: 'data:image/svg+xml;base64,AAAA' }
  ]) {
    const body = { style: wrong, version: saved.version };
    expect(await call(changeInvoiceStyle, { body })).toMatchObject({ code: 'INVALID_REQUEST' });
  }
});
