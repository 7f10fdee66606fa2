import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { isKnownSupplier, type AccountingDocument } from '../payables/accounting.ts';
import type { OutsideArticle } from '../sellables/outside-articles.ts';

/**
 * The door to SAP Business One. Behind it stands a sample database, since SAP's own protocol isn't spoken here yet: no
 * other server answers. Its names below each lead to one of the answers that a real one can give.
 */
const sampleHost = 'sap.example';
const samplePassword = 'sample';
const databases = {
  SBO_SAMPLE: undefined,
  /** Nobody has installed the bridge beside it. */
  SBO_NO_BRIDGE: 'no-bridge',
  /** It ends its connection in the middle of a synchronisation. */
  SBO_BREAKS: 'breaks',
  /** Its books are closed. */
  SBO_CLOSED: 'closed',
  /** It posts a document, but its first answer gets lost. */
  SBO_LOST: 'loses-answer'
} as const;

export const sampleAccess = {
  server: `https://${sampleHost}:50000`,
  company_db: 'SBO_SAMPLE',
  username: 'velmora',
  password: samplePassword
};

export type SapAccess = { server: string; company_db: string; username: string; password: string };
export type SapPartner = {
  firm_name: string;
  pib: string;
  address: string;
  city: string;
  zip: string;
  country: string;
};

/** Whether SAP has done what it was asked isn't known then, and asking again is safe. */
export class SapUnavailable extends Refusal {
  constructor() {
    super(503, 'SAP_UNAVAILABLE', 'SAP does not answer', { details: { field: 'server' } });
  }
}

const known = (name: string): name is keyof typeof databases => Object.hasOwn(databases, name);
const hostOf = (server: string) =>
  server
    .replace(/^\w+:\/\//, '')
    .replace(/[:/].*$/, '')
    .toLowerCase();

/** Signs in; refuses as SAP does. */
export async function openSap(db: Database, { server, company_db: name, password }: SapAccess) {
  if (hostOf(server) !== sampleHost) throw new SapUnavailable();
  if (!known(name))
    throw new Refusal(422, 'SAP_DATABASE_UNKNOWN', 'SAP has no such company database', {
      details: { field: 'company_db' }
    });
  if (password !== samplePassword)
    throw new Refusal(422, 'SAP_LOGIN_REFUSED', 'SAP refuses this sign-in', {
      details: { field: 'password' }
    });
  const trouble = databases[name];
  return {
    /** Registers this service with the bridge, which tells it of changes. */
    async registerWebhook() {
      if (trouble === 'no-bridge')
        throw new Refusal(422, 'SAP_BRIDGE_MISSING', 'There is no bridge beside SAP');
    },
    readPartners: async () => samplePartners,
    async readItems() {
      if (trouble === 'breaks') throw new SapUnavailable();
      return sampleItems;
    },
    /** Posts a document once, however often it is sent. */
    async post(operationId: string, document: AccountingDocument) {
      const posted = findPosted(db, operationId);
      if (posted) return posted;
      if (trouble === 'closed') throw new Refusal(422, 'PERIOD_CLOSED', 'Refused');
      if (!isKnownSupplier(db, document))
        throw new Refusal(422, 'SUPPLIER_UNKNOWN', 'There is no such supplier');
      db.insert('sap_sample_documents', { operation_id: operationId, document: JSON.stringify(document) });
      if (trouble === 'loses-answer') throw new SapUnavailable();
      return findPosted(db, operationId)!;
    },
    find: async (operationId: string) => findPosted(db, operationId)
  };
}

function findPosted(db: Database, operationId: string) {
  const row = db.one<{ number: number }>(
    'SELECT number FROM sap_sample_documents WHERE operation_id = :operationId',
    { operationId }
  );
  return row && { number: `PU-${String(row.number).padStart(5, '0')}` };
}

const samplePartners: SapPartner[] = [
  ['Ferrum Komerc d.o.o.', '104216839', 'Industrijska zona bb', 'Smederevo', '11300', 'RS'],
  ['Drava Ležajevi d.o.o.', 'HR52208413674', 'Vukovarska 112', 'Osijek', '31000', 'HR'],
  ['Nordwerk Antriebstechnik GmbH', 'DE811000118', 'Hafenstraße 40', 'Bremen', '28217', 'DE'],
  ['Panonija Transport d.o.o.', '106730257', 'Temerinski put 8', 'Novi Sad', '21000', 'RS']
].map(
  ([firm_name, pib, address, city, zip, country]) =>
    ({ firm_name, pib, address, city, zip, country }) as SapPartner
);

/** Screws and nuts of each size, as such catalogues have them by the hundred. */
const sampleItems: OutsideArticle[] = ['Vijak', 'Navrtka', 'Podloška', 'Zavrtanj sa maticom'].flatMap(
  (name, kind) =>
    [5, 6, 8, 10, 12, 14, 16, 20, 24, 30].flatMap((size) =>
      ['pocinkovan', 'inox A2', 'inox A4'].map((finish, make) => ({
        code: `B1-${kind + 1}${String(size).padStart(2, '0')}${make + 1}`,
        name: `${name} M${size} ${finish}`,
        unit: 'kom',
        price: Math.round(size * (kind + 2) * (make + 1) * 0.6) + 0.5,
        tax: '20'
      }))
    )
);
