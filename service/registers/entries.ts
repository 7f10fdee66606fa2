import { foldText } from '#domain/search-text.ts';
import { mlekara, tehnopromet } from './outside-firms.ts';
import { publicFundsUsers } from './public-funds.ts';

/** A company as the register of its country has it; some entries lack facts, as in life. */
export type RegisterEntry = {
  country: string;
  tax_identifier: string;
  registration_number?: string;
  legal_name: string;
  address?: string;
  city?: string;
  postal_code?: string;
  /** Receives no invoices through the exchange, as some farms and clubs. */
  isOutsideExchange?: true;
  /** What the public register of bank accounts lists for it. */
  accounts: string[];
  /** How the registers answer when somebody asks for this company. */
  behaviour?: 'slow' | 'unavailable' | 'accounts-unavailable';
};

/** Companies that already work here when the sample data is chosen. */
export const sampleClients: RegisterEntry[] = [
  {
    country: 'RS',
    tax_identifier: '108734526',
    registration_number: '20784539',
    legal_name: 'Sava Oprema d.o.o.',
    address: 'Savski nasip 7',
    city: 'Beograd',
    postal_code: '11070',
    accounts: ['901-0000012450318-62', '914-0000003302718-07']
  },
  {
    country: 'RS',
    tax_identifier: '100948572',
    registration_number: '08247315',
    legal_name: 'Vršac Metal d.o.o.',
    address: 'Beogradski put 41',
    city: 'Vršac',
    postal_code: '26300',
    accounts: ['901-0000077120455-30']
  },
  {
    country: 'RS',
    tax_identifier: '104882311',
    registration_number: '17345621',
    legal_name: 'Panonija Hlad d.o.o.',
    address: 'Temerinska 112',
    city: 'Novi Sad',
    postal_code: '21000',
    accounts: ['901-0000000050981-28']
  },
  {
    country: 'RS',
    tax_identifier: '107215942',
    registration_number: '21560871',
    legal_name: 'Voćar Oplenac d.o.o.',
    address: 'Kralja Petra I 18',
    city: 'Topola',
    postal_code: '34310',
    accounts: ['914-0000880127345-62']
  },
  {
    country: 'RS',
    tax_identifier: '101936422',
    registration_number: '20344199',
    legal_name: 'Građa Timok d.o.o.',
    address: 'Nikole Pašića 77',
    city: 'Zaječar',
    postal_code: '19000',
    accounts: ['927-0000041200936-20']
  },
  {
    country: 'RS',
    tax_identifier: '112083640',
    registration_number: '07123450',
    legal_name: 'Šumadija Transport d.o.o.',
    address: 'Industrijska 3',
    city: 'Kragujevac',
    postal_code: '34000',
    accounts: ['901-0000006650214-29']
  },
  {
    country: 'RS',
    tax_identifier: '103726490',
    registration_number: '20998717',
    legal_name: 'Morava Pak d.o.o.',
    address: 'Vojske Jugoslavije 9',
    city: 'Ćuprija',
    postal_code: '35230',
    accounts: ['914-0000001029384-36']
  },
  {
    country: 'RS',
    tax_identifier: '106612036',
    registration_number: '17553208',
    legal_name: 'Dunav Elektro d.o.o.',
    address: 'Dunavska 24',
    city: 'Smederevo',
    postal_code: '11300',
    accounts: ['927-0000007781203-19']
  },
  {
    country: 'RS',
    tax_identifier: '111234580',
    registration_number: '21014486',
    legal_name: 'Knjižara Čigra',
    address: 'Obilićev venac 5',
    city: 'Beograd',
    postal_code: '11000',
    accounts: ['901-0000093310275-22']
  },
  {
    country: 'RS',
    tax_identifier: '105550122',
    registration_number: '08631204',
    legal_name: 'Zlatar Drvo d.o.o.',
    address: 'Svetog Save 31',
    city: 'Nova Varoš',
    postal_code: '31320',
    accounts: ['927-0000000015502-50']
  }
];

export const sampleAccountant: RegisterEntry = {
  country: 'RS',
  tax_identifier: '109871239',
  registration_number: '17229060',
  legal_name: 'Bilans Plus, knjigovodstvo',
  address: 'Cara Dušana 62',
  city: 'Beograd',
  postal_code: '11158',
  accounts: ['914-0000000660412-85']
};

export const sampleForeigner: RegisterEntry = {
  country: 'SI',
  tax_identifier: 'SI81234567',
  registration_number: '8812345000',
  legal_name: 'Triglav Oprema d.o.o.',
  address: 'Celovška cesta 150',
  city: 'Ljubljana',
  postal_code: '1000',
  accounts: ['SI68901000012345612']
};

/** Companies that may still come. */
const others: RegisterEntry[] = [
  {
    country: 'RS',
    tax_identifier: '102457317',
    registration_number: '20418737',
    legal_name: 'Gradnja Tri Kule d.o.o.',
    address: 'Rudarska 14',
    city: 'Bor',
    postal_code: '19210',
    accounts: ['901-0000002874410-72', '914-0000005120077-09']
  },
  {
    country: 'RS',
    tax_identifier: '108936429',
    registration_number: '20872152',
    legal_name: 'Pekara Kod Lipe',
    address: 'Trg slobode 2',
    city: 'Sombor',
    postal_code: '25000',
    accounts: ['927-0000009034415-06']
  },
  {
    country: 'RS',
    tax_identifier: '110274598',
    registration_number: '21143065',
    legal_name: 'Radionica Luča d.o.o.',
    address: 'Jevrejska 30',
    city: 'Novi Sad',
    postal_code: '21000',
    accounts: ['901-0000040018233-69']
  },
  {
    country: 'RS',
    tax_identifier: '104361285',
    registration_number: '07459823',
    legal_name: 'Mlin Rakova Bara a.d.',
    address: 'Požarevački put 5',
    city: 'Kučevo',
    postal_code: '12240',
    accounts: ['914-0000071200054-45']
  },
  {
    country: 'RS',
    tax_identifier: '107582036',
    registration_number: '20639172',
    legal_name: 'Servis Venac d.o.o.',
    address: 'Bulevar rudara 88',
    city: 'Lazarevac',
    postal_code: '11550',
    accounts: ['927-0000000300451-64'],
    behaviour: 'slow'
  },
  {
    country: 'RS',
    tax_identifier: '101943764',
    legal_name: 'Zadruga Jasenik',
    isOutsideExchange: true,
    city: 'Kuršumlija',
    accounts: []
  },
  {
    country: 'RS',
    tax_identifier: '105178942',
    registration_number: '08126372',
    legal_name: 'Štamparija Rosa d.o.o.',
    address: 'Cara Lazara 19',
    city: 'Kruševac',
    postal_code: '37000',
    accounts: [],
    behaviour: 'accounts-unavailable'
  },
  {
    country: 'RS',
    tax_identifier: '111830274',
    registration_number: '21364584',
    legal_name: 'Ribnjak Beli Lug d.o.o.',
    address: 'Ečanski drum 3',
    city: 'Zrenjanin',
    postal_code: '23000',
    accounts: [],
    behaviour: 'unavailable'
  },
  {
    country: 'SI',
    tax_identifier: 'SI64109283',
    registration_number: '6410928000',
    legal_name: 'Mizarstvo Pod Goro d.o.o.',
    address: 'Trubarjeva ulica 12',
    city: 'Kranj',
    postal_code: '4000',
    accounts: ['SI56901000041287330']
  },
  {
    country: 'SI',
    tax_identifier: 'SI27845106',
    registration_number: '2784510000',
    legal_name: 'Pivovarna Tri Vrbe d.o.o.',
    address: 'Partizanska cesta 41',
    city: 'Maribor',
    postal_code: '2000',
    accounts: ['SI56901000073091593']
  }
];

const outsideFirms = [
  tehnopromet,
  // It has moved, and its partners don't know yet.
  { ...mlekara, address: 'Industrijska zona bb' }
].map(({ name, pib, mb, zip, ...place }): RegisterEntry => ({
  country: 'RS',
  tax_identifier: pib,
  registration_number: mb,
  legal_name: name,
  ...place,
  postal_code: zip,
  accounts: []
}));

/** The offices of a town are one legal person. */
const publicPersons = publicFundsUsers.filter(
  ({ mb }, index) => publicFundsUsers.findIndex((other) => other.mb === mb) === index
);
const publicBodies = publicPersons.map((body): RegisterEntry => ({
  country: 'RS',
  tax_identifier: body.pib,
  registration_number: body.mb,
  legal_name: body.naziv,
  address: body.adresa,
  city: body.mesto,
  accounts: []
}));

const entries = [
  ...sampleClients,
  sampleAccountant,
  sampleForeigner,
  ...others,
  ...outsideFirms,
  ...publicBodies
];

export function findEntry(country: string, identifier: string) {
  return entries.find((entry) => entry.country === country && entry.tax_identifier === identifier);
}

/** The domestic companies that match all that is asked for. */
export function searchEntries({ pib = '', mb = '', name = '', city = '' }) {
  return entries.filter(
    (entry) =>
      entry.country === 'RS' &&
      (!pib || entry.tax_identifier === pib) &&
      (!mb || entry.registration_number === mb) &&
      foldText(entry.legal_name).includes(foldText(name)) &&
      foldText(entry.city ?? '').includes(foldText(city))
  );
}
