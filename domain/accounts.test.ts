import { expect, test } from 'vitest';
import { findPasswordFault, isEmail, nameSlug } from './accounts.ts';

test.each([
  ['Đorđe Petrović', 'dorde_petrovic'],
  [' Ana-Marija ', 'ana_marija'],
  ['Žarko & Co.', 'zarko_co'],
  ['Džemal Šećerović', 'dzemal_secerovic'],
  ['... !', ''],
  [undefined, ''],
  [`${'a'.repeat(31)} b`, `${'a'.repeat(31)}_`]
])('proposes for %j the user name %j', (name, slug) => {
  expect(nameSlug(name)).toBe(slug);
});

test.each([
  ['7 letters', 'šđčćžab', 'tooShort'],
  ['8 signs of four bytes', '😀'.repeat(8), undefined],
  ['72 bytes', '€'.repeat(24), undefined],
  ['75 bytes', '€'.repeat(25), 'tooLong']
])('a password of %s', (_length, password, fault) => {
  expect(findPasswordFault(password)).toBe(fault);
});

test.each([
  ['a@b.c', true],
  ['ana.kovac@bilans.plus.rs', true],
  ['ana@bilans', false],
  ['ana@bilans.rs, eva@bilans.rs', false],
  [`${'a'.repeat(250)}@b.rs`, false]
])('%s is an e-mail address: %s', (address, expected) => {
  expect(isEmail(address)).toBe(expected);
});
