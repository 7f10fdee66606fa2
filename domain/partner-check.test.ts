import { expect, test } from 'vitest';
import { findPartnerFault, isSamePartner } from './partner-check.ts';

const company = {
  firm_name: 'Vršac Metal d.o.o.',
  pib: '100948572',
  mb: '08247315',
  address: 'Beogradski put 41',
  city: 'Vršac',
  zip: '26300'
};
const person = { ...company, client_type: 'individual', pib: '', mb: '', jmbg: '0101990710015' };

test.each([
  ['a company', 'rs', company, undefined],
  ['a short PIB', 'rs', { ...company, pib: '10094857' }, 'pib_length'],
  ['no registration number', 'rs', { ...company, mb: '' }, 'mb_required'],
  ['a person', 'rs', person, undefined],
  ['a short personal number', 'rs', { ...person, jmbg: '010199071001' }, 'jmbg_length'],
  ['letters in it', 'rs', { ...person, jmbg: '01019907100a5' }, 'jmbg_digits'],
  ['no name before all else', 'rs', { ...person, firm_name: ' ', jmbg: '' }, 'firm_name_required'],
  ['a company abroad', 'eu', { ...company, pib: 'SI 81234567', mb: '' }, undefined],
  ['a domestic number abroad', 'eu', company, 'vat_id_invalid'],
  ['a neighbour outside of the Union', 'eu', { ...company, country: 'RS' }, undefined],
  ['a person abroad', 'eu', { ...person, jmbg: '' }, undefined],
  ['a buyer whose country numbers otherwise', 'abroad', { ...company, pib: '12-3456789', mb: '' }, undefined],
  ['no town', 'eu', { ...person, city: '' }, 'city_required']
] as const)('%s (%s)', (_case, region, partner, fault) => {
  expect(findPartnerFault(partner, region)).toBe(fault);
});

test('persons without tax number are different buyers', () => {
  expect(isSamePartner({ id: '1', pib: '', jmbg: '1' }, { id: '2', pib: '', jmbg: '2' })).toBe(false);
  expect(isSamePartner({ id: '1', pib: '' }, { id: '1', pib: '' })).toBe(true);
  expect(isSamePartner({ id: '1', pib: '5' }, { id: '2', pib: '5' })).toBe(true);
  expect(isSamePartner({ id: null }, { id: null })).toBe(false);
});
