import { expect, test } from 'vitest';
import {
  arrivesBeforeDeparture,
  despatchDeeds,
  emptyParty,
  findPaperFault,
  isPartyComplete,
  waitsForCompany
} from './despatch.ts';

const firm = {
  ...emptyParty(),
  naziv_firme: 'Vršac Metal d.o.o.',
  pib: 'RS100948572',
  maticni_broj: '08247315',
  adresa: 'Beogradski put 41',
  grad: 'Vršac'
};

test.each([
  ['a company at home', {}, true],
  ['one without a registration number', { maticni_broj: '' }, false],
  ['one abroad without it', { maticni_broj: '', drzava: 'DE', pib: 'DE811907980' }, true],
  ['a tax number of eight digits', { pib: '10094857' }, false],
  ['a country in words', { drzava: 'Srbija' }, true],
  ['a country that is none', { drzava: 'Nigdina' }, false],
  ['a public body with its prefix', { jbkjs: 'JBKJS: 10520' }, true],
  ['a public body with four digits', { jbkjs: '1052' }, false]
])('%s is complete: %#', (_who, changes, isComplete) => {
  expect(isPartyComplete({ ...firm, ...changes })).toBe(isComplete);
});

test.each([
  ['10:00', '09:59', true],
  ['10:00', '10:00', false],
  ['10:00', '', false]
])('a departure at %s and an arrival at "%s" contradict each other: %s', (departure, arrival, isWrong) => {
  const day = '2024-05-10';
  expect(
    arrivesBeforeDeparture({
      stvarni_polazak_datum: day,
      stvarni_polazak_vreme: departure,
      kraj_isporuke_datum: day,
      kraj_isporuke_vreme: arrival
    })
  ).toBe(isWrong);
});

const sent = { doc_kind: 'DESPATCH', direction: 'OUT', status: 'Sent' } as const;
test.each([
  ['its sender starts the transport', sent, ['start', 'storno'], true],
  ['on the road it can only be taken back', { ...sent, transport_start_date: 'now' }, ['storno'], false],
  ['the receiver confirms the arrival', { ...sent, direction: 'IN', status: 'Received' }, ['receive'], true],
  ['then he answers', { ...sent, direction: 'IN', status: 'Delivered' }, ['confirm'], true],
  ['but once', { ...sent, direction: 'IN', status: 'Delivered', receipt_id: '7' }, [], false],
  ['his answer waits for nobody here', { ...sent, doc_kind: 'RECEIPT' }, [], false],
  [
    'but for the sender of the goods',
    { doc_kind: 'RECEIPT', direction: 'IN', status: 'Received' },
    ['accept', 'reject'],
    true
  ],
  ['what is agreed stays', { ...sent, status: 'Fulfilled' }, [], false]
] as const)('%s', (_rule, advice, deeds, waits) => {
  expect(despatchDeeds(advice)).toEqual(deeds);
  expect(waitsForCompany(advice)).toBe(waits);
});

const line = { kolicina_trazena: '5', kolicina_isporucena: '5', cena: '' };
test.each([
  ['as delivered', {}, undefined],
  ['with nothing delivered of it', { kolicina_isporucena: 0 }, undefined],
  ['with less than nothing', { kolicina_isporucena: '-5' }, 'Proverite količine i cenu u 1. stavci'],
  ['with a word for a quantity', { kolicina_isporucena: 'abc' }, 'Proverite količine i cenu u 1. stavci']
])('a line on paper %s', (_what, changes, fault) => {
  const note = {
    broj: '1',
    datum: '2024-05-10',
    kupac: { naziv: 'Vršac' },
    items: [{ ...line, ...changes }]
  };
  expect(findPaperFault(note)).toBe(fault);
});
