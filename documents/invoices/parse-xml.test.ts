/*
 * Gives parseInvoiceXml well-formed texts that go beyond its limits on parts or depth, and expects
 * undefined for each of them.
 */
import { expect, test } from 'vitest';
import { parseInvoiceXml } from './parse-xml.ts';

test.each([
  ['a million empty elements', `<a>${'<b/>'.repeat(1_000_000)}</a>`],
  ['as many attributes', `<a ${Array.from({ length: 400_000 }, (_, place) => `b${place}=""`).join(' ')}/>`],
  ['elements within elements', '<a>'.repeat(200) + '</a>'.repeat(200)]
])('%s are no invoice', (_case, xml) => {
  expect(parseInvoiceXml(xml)).toBeUndefined();
});
