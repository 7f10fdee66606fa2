import type { Partner } from '#contract/partners.ts';
import type { Database } from '../core/database.ts';
import { mlekara, tehnopromet } from '../registers/outside-firms.ts';
import { healthCentre } from '../registers/public-funds.ts';
import { storePartner } from './partners.ts';

type Buyer = Partial<Partner> & { firm_name: string };

/** Public bodies and firms that work with other programs, and private persons. */
const domesticOthers: Buyer[] = [
  ...[tehnopromet, mlekara].map(({ name, ...firm }) => ({ ...firm, firm_name: name })),
  {
    firm_name: healthCentre.naziv,
    pib: healthCentre.pib,
    mb: healthCentre.mb,
    jbkjs: healthCentre.jbbk,
    address: healthCentre.adresa,
    city: healthCentre.mesto,
    zip: '17544'
  },
  {
    firm_name: 'Đorđe Živanović',
    client_type: 'individual',
    jmbg: '1203978710016',
    address: 'Njegoševa 9',
    city: 'Čačak',
    zip: '32000',
    email: 'djordje.zivanovic@posta.example'
  }
];
export const foreignBuyers: Buyer[] = [
  {
    firm_name: 'Celovška Elektro d.o.o.',
    pib: 'SI47120398',
    address: 'Šmartinska cesta 53',
    city: 'Ljubljana',
    zip: '1000',
    country: 'SI'
  },
  {
    firm_name: 'Karawanken Stahlbau GmbH',
    pib: 'ATU61847205',
    address: 'Völkermarkter Straße 88',
    city: 'Klagenfurt',
    zip: '9020',
    country: 'AT'
  },
  {
    firm_name: 'Učka Brodoservis d.o.o.',
    pib: 'HR30817426955',
    address: 'Riva 3',
    city: 'Rijeka',
    zip: '51000',
    country: 'HR'
  }
];

type Company = { id: string; region: string } & Omit<Buyer, 'id'>;

/** Every sample company knows the others of its country, and some who don't work here. */
export function addSamplePartners(db: Database) {
  const companies = db.all<Company>(
    `SELECT id, region, name AS firm_name, pib, mb, address, city, zip, country, phone, email
     FROM companies ORDER BY name`
  );
  for (const company of companies) {
    const others = companies.filter(({ id, region }) => id !== company.id && region === company.region);
    for (const { id: _id, region: _region, ...partner } of others) storePartner(db, company.id, partner);
    const strangers = company.region === 'rs' ? domesticOthers : foreignBuyers;
    for (const partner of strangers) {
      storePartner(db, company.id, { country: 'RS', ...partner });
    }
  }
}
