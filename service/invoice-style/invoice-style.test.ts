import sharp from 'sharp';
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

test('a damaged picture, which no document could be drawn with, is refused', async () => {
  const { call } = await person('milica.saric', 'Sava Oprema');
  const { version } = await call(getCompanyData);
  const picture = await sharp({ create: { width: 90, height: 90, channels: 3, background: 'navy' } })
    .jpeg()
    .toBuffer();
  const change = (stored: Buffer) =>
    call(changeInvoiceStyle, {
      body: { style: { stamp_image: `data:image/jpeg;base64,${stored.toString('base64')}` }, version }
    });
  expect(await change(picture.subarray(0, 300))).toMatchObject({ code: 'LOGO_INVALID' });
  expect(await change(picture)).toMatchObject({
    invoice_style: { stamp_image: expect.any(String) as string }
  });
});
