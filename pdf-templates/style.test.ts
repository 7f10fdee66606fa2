import { expect, test } from 'vitest';
import type { InvoiceStyle } from '#domain/invoice-style.ts';
import { contrast } from './colors.ts';
import { resolveInvoiceStyle } from './style.ts';
import { invoiceDocumentTitle } from './title.ts';

test.each<[string, InvoiceStyle | null, object]>([
  [
    'nothing chosen',
    null,
    {
      templateId: 'classic',
      accent: '#64748b',
      scale: 1,
      logoSize: 'small',
      tableHeaderStyle: 'bold',
      headerMode: 'logo',
      numberPosition: 'details',
      showCompanyDetails: true,
      showAmountBox: true
    }
  ],
  ['a hidden logo', { show_logo: false }, { logoSize: 'none' }],
  ['a size for a hidden logo', { show_logo: false, logo_size: 'large' }, { logoSize: 'large' }],
  [
    'only a template',
    { template_id: 'studio' },
    { secondary: '#6b4f3a', fontFamily: 'merriweather', variant: 'studio' }
  ],
  [
    'rubbish from elsewhere',
    { template_id: 'old' as never, accent_color: 'red', header_image: 'https://example.com/a.png' },
    { templateId: 'classic', accent: '#64748b', headerImage: '' }
  ]
])('%s', (_case, style, resolved) => {
  expect(resolveInvoiceStyle(style)).toMatchObject(resolved);
});

test.each(['#ffffff', '#f2c14e', '#808080', '#000000'])('text in and on %s can be read', (color) => {
  const style = resolveInvoiceStyle({ accent_color: color, secondary_color: color });
  for (const ink of [style.accentInk, style.secondaryInk]) {
    expect(contrast(ink, '#ffffff')).toBeGreaterThanOrEqual(4.5);
  }
  expect(contrast(style.onAccent, color)).toBeGreaterThanOrEqual(4.5);
  expect(contrast(style.onSecondary, color)).toBeGreaterThanOrEqual(4.5);
});

const titles = { invoice: 'Faktura', creditNote: 'Odobrenje', proforma: 'Predračun' };

test.each([
  [{ type: '380', raw_type: ' FP380 ' }, 'Predračun'],
  [{ type: 'f381' }, 'Odobrenje'],
  [{ type: '386' }, 'Faktura'],
  [{}, 'Faktura']
])('%o is titled "%s"', (invoice, title) => {
  expect(invoiceDocumentTitle(invoice, titles)).toBe(title);
});
