import type { PublicFundsRow } from '#contract/public-registers.ts';

const user = (
  jbbk: string,
  naziv: string,
  pib: string,
  mb: string,
  adresa: string,
  tip = '2 Indirektni korisnik budžeta',
  aktivnost = '0 aktivan'
): PublicFundsRow => ({ jbbk, naziv, mb, pib, mesto: 'Ravni Brest', adresa, aktivnost, tip, email: '' });

export const healthCentre = user(
  '10935',
  'Dom zdravlja Ravni Brest',
  '108302674',
  '20933410',
  'Trg oslobođenja 1'
);

/** Bodies that live on the budget. The offices of one town share its tax number. */
export const budgetUsers = [
  user('02417', 'Osnovna škola „Đura Jakšić”, Ravni Brest', '104510933', '06228178', 'Školska 5'),
  healthCentre,
  user(
    '70213',
    'Gradska uprava Ravni Brest',
    '102188565',
    '09451706',
    'Trg oslobođenja 8',
    '1 Direktni korisnik budžeta'
  ),
  user(
    '70214',
    'Gradsko pravobranilaštvo Ravni Brest',
    '102188565',
    '09451706',
    'Trg oslobođenja 8',
    '1 Direktni korisnik budžeta'
  )
];

/** Listed because the town founded it, but it lives on what it sells. */
const publicCompany = user(
  '81190',
  'JKP Čistoća Ravni Brest',
  '101560417',
  '07365500',
  'Obalska 22',
  '7 Javno preduzeće'
);
const closedBody = user(
  '11602',
  'Dom kulture Ravni Brest',
  '103307290',
  '06471935',
  'Trg oslobođenja 3',
  '2 Indirektni korisnik budžeta',
  '1 ugašen'
);

export const publicFundsUsers = [...budgetUsers, publicCompany, closedBody];
