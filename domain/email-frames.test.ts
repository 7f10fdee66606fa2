import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import {
  buildSignature,
  buildTemplate,
  fillTemplate,
  readSignatureSettings,
  readTemplateSettings,
  type TemplateContent
} from './email-frames.ts';

const content: TemplateContent = {
  layout: 'band',
  accent_color: '#a8323a',
  font: 'georgia',
  show_logo: false,
  show_company_info: true,
  show_footer_divider: false,
  company_name: 'Sava <b>& sinovi</b> {{BODY}}',
  address: '',
  phone: '$& 011',
  website: '',
  footer_text: 'Hvala\nna poverenju'
};

test('a frame opens with the choices that it was saved with, and older ones with the usual', () => {
  expect(content).toMatchObject(readTemplateSettings(buildTemplate(content)));
  const usual = { layout: 'classic', accent_color: '#4a82b0', font: 'inter', show_logo: true };
  expect(readTemplateSettings('<p data-settings="%7Bbroken">')).toMatchObject(usual);
  const signature = buildSignature({
    full_name: 'Ana "K"',
    style: 'line',
    accent_color: '',
    title: '',
    phone: ''
  });
  expect(readSignatureSettings(signature, 'Prodaja').full_name).toBe('Ana "K"');
  expect(readSignatureSettings('', 'Prodaja')).toEqual({
    full_name: 'Prodaja',
    style: 'simple',
    accent_color: '#4a82b0'
  });
});

test("what people type stays text, and takes no other text's place", () => {
  const html = fillTemplate(
    buildTemplate({ ...content, accent_color: 'red"><script>', font: 'x;}', show_logo: true }),
    { logo: '', body: '<p>$& {{LOGO_URL}}</p>' }
  );
  expect(html).toContain('Sava &lt;b&gt;&amp; sinovi&lt;/b&gt; &#123;&#123;BODY}}');
  expect(html).toContain('$&amp; 011');
  expect(html).toContain('Hvala<br>na poverenju');
  expect(html.match(/<p>\$& \{\{LOGO_URL\}\}<\/p>/g)).toHaveLength(1);
  expect(html).not.toMatch(/<script|<img/);
});

test('a template of pictures that never end is filled at once, and with one message', async () => {
  const template = '<img {{LOGO_URL}}'.repeat(10_000) + '{{BODY}}'.repeat(3);
  let filled = '';
  expect(await workOf(() => (filled = fillTemplate(template, { logo: '', body: 'Zdravo' })))).toBeLessThan(
    500
  );
  expect(filled.match(/Zdravo/g)).toHaveLength(1);
});
