import { isValidTaxIdentifier } from '#domain/company-identifiers.ts';
import type { Database } from '../core/database.ts';
import { findEntry, sampleClients } from '../registers/entries.ts';
import { mlekara, tehnopromet } from '../registers/outside-firms.ts';
import { budgetUsers } from '../registers/public-funds.ts';

/** Somebody who can receive invoices through the exchange. */
type Participant = {
  pib: string;
  name: string;
  mb: string;
  /** The number of a public body; empty for everybody else. */
  jbkjs: string;
};

/** Beside the companies that work here themselves. */
const others: Participant[] = [
  { ...tehnopromet, jbkjs: '' },
  { ...mlekara, jbkjs: '' },
  // Without sample data they don't work here, but receive invoices all the same.
  ...sampleClients.map(({ tax_identifier: pib, registration_number: mb = '', legal_name: name }) => ({
    pib,
    mb,
    name,
    jbkjs: ''
  })),
  { pib: '107661201', mb: '17450217', jbkjs: '', name: 'Apoteka Šafran' },
  ...budgetUsers.map(({ pib, mb, jbbk, naziv }) => ({ pib, mb, jbkjs: jbbk, name: naziv }))
];

/** The participant with this tax number; `jbkjs` chooses where several bodies share it. */
export function findParticipant(db: Database, pib: string, jbkjs = ''): Participant | undefined {
  const company = db.one<Participant>(
    `SELECT pib, name, mb, jbkjs FROM companies WHERE pib = :pib AND region = 'rs'`,
    { pib }
  );
  if (company) return company;
  const found = others.filter((participant) => participant.pib === pib);
  return found.find((participant) => participant.jbkjs === jbkjs) ?? found[0] ?? findOrdinary(pib);
}

/** The law obliges every company to take part, so whoever has a tax number does, unless the register knows better. */
function findOrdinary(pib: string): Participant | undefined {
  const entry = findEntry('RS', pib);
  if (entry?.isOutsideExchange || (!entry && !isValidTaxIdentifier(pib, 'RS'))) return;
  return { pib, name: entry?.legal_name ?? '', mb: entry?.registration_number ?? '', jbkjs: '' };
}
