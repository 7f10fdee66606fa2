import { expect, test } from 'vitest';
import { isRegistrationNumber, isValidTaxIdentifier, normalizeTaxIdentifier } from './company-identifiers.ts';

test.each([
  ['RS', '108 734 526', '108734526', true],
  ['RS', 'RS108734526', '108734526', true],
  ['RS', '108734562', '108734562', false],
  ['RS', '10873452', '10873452', false],
  ['SI', '81.234.567', 'SI81234567', true],
  ['SI', 'si81234567', 'SI81234567', true],
  ['SI', '8123456', '8123456', false],
  ['SI', 'HR81234567', 'HR81234567', false],
  ['AT', 'ATU12345678', 'ATU12345678', true],
  ['DE', '123 456 789', 'DE123456789', true],
  ['DE', '143/123/12345', '14312312345', true],
  ['GR', '123456789', 'EL123456789', true],
  ['NL', 'nl 0012.34.567.B01', 'NL001234567B01', true],
  ['ME', '0212 3456', '02123456', true],
  ['CH', 'CHE-123.456.789', 'CHE123456789', true],
  ['CH', '!?', '!?', false]
])('the tax number of a company in %s written as %j', (country, written, kept, valid) => {
  const identifier = normalizeTaxIdentifier(written, country);
  expect(identifier).toBe(kept);
  expect(isValidTaxIdentifier(identifier, country)).toBe(valid);
});

test.each([
  ['08247315', true],
  ['20000040', true],
  ['08247351', false],
  ['0824731', false]
])('%s is a registration number: %s', (text, valid) => {
  expect(isRegistrationNumber(text)).toBe(valid);
});
