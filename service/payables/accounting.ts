import { setTimeout as pause } from 'node:timers/promises';
import type { AccountingBehaviour, ApDraft } from '#contract/payables.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';

export type AccountingDocument = Pick<ApDraft, 'rows' | 'currency'> & {
  company_pib: string;
  supplier_pib: string;
  invoice_number: string;
};

/** The accounting system doesn't answer. Whether it has the document isn't known, and asking again is safe. */
export class AccountingUnavailable extends Error {}

type Posted = { number: string };

/**
 * Where documents are posted. It knows each by its operation: sent again, it has the number that it got the first time.
 * Refusals carry the system's own code.
 */
export type AccountingSystem = {
  post(db: Database, operationId: string, document: AccountingDocument): Promise<Posted>;
  /** The number of what was posted by this operation; nothing where the system doesn't know it. */
  find(db: Database, operationId: string): Promise<Posted | undefined>;
};

type Route = (db: Database, posting: { operationId: string }) => AccountingSystem | undefined;
const routes: Route[] = [];

/** Leads postings into another system, such as the one that the company works with itself. */
export const directPostings = (route: Route) => void routes.push(route);

function systemFor(db: Database, operationId: string): AccountingSystem {
  // What was posted here before another system was connected isn't posted there as well.
  if (findDocument(db, operationId)) return ownSystem;
  return routes.map((route) => route(db, { operationId })).find((system) => system) ?? ownSystem;
}

export const postDocument: AccountingSystem['post'] = (db, operationId, document) =>
  systemFor(db, operationId).post(db, operationId, document);

export const findPosted: AccountingSystem['find'] = (db, operationId) =>
  systemFor(db, operationId).find(db, operationId);

const ownSystem: AccountingSystem = {
  post: postHere,
  async find(db, operationId) {
    await reach(db);
    return findDocument(db, operationId);
  }
};

async function postHere(db: Database, operationId: string, document: AccountingDocument): Promise<Posted> {
  const order = await reach(db);
  const known = findDocument(db, operationId);
  if (known) return known;
  if (order?.kind === 'refuse') throw new Refusal(422, order.code || 'PERIOD_CLOSED', 'Refused');
  if (!isKnownSupplier(db, document)) throw new Refusal(422, 'SUPPLIER_UNKNOWN', 'There is no such supplier');
  const taken = takeIn(db, operationId, document, new Date().toISOString());
  if (order?.kind === 'lose-answer') throw new AccountingUnavailable('The answer was lost');
  return taken;
}

/** How the system behaves now, unless it is out of reach. */
async function reach(db: Database) {
  const order = takeOrder(db);
  if (order?.kind === 'slow') await pause(order.milliseconds);
  if (order?.kind === 'unavailable') throw new AccountingUnavailable('The accounting system is out of reach');
  return order;
}

/** Puts a document into the system's books. */
export function takeIn(db: Database, operationId: string, document: AccountingDocument, at: string) {
  db.insert('accounting_documents', {
    operation_id: operationId,
    company_pib: document.company_pib,
    document: JSON.stringify(document),
    at
  });
  return findDocument(db, operationId)!;
}

function findDocument(db: Database, operationId: string) {
  const row = db.one<{ number: number }>(
    'SELECT number FROM accounting_documents WHERE operation_id = :operationId',
    { operationId }
  );
  return row && { number: `UF-${String(row.number).padStart(6, '0')}` };
}

/** Its list of suppliers follows the company's partners. */
export const isKnownSupplier = (db: Database, { company_pib: own, supplier_pib: pib }: AccountingDocument) =>
  db.one(
    `SELECT 1 FROM partners JOIN companies ON companies.id = company_id
     WHERE companies.pib = :own AND partners.pib = :pib`,
    { own, pib }
  ) !== undefined;

export function orderBehaviour(
  db: Database,
  { kind, times = 1, code = '', milliseconds = 5000 }: AccountingBehaviour
) {
  db.insert('accounting_orders', { kind, times, code, milliseconds });
}

type Order = Required<Omit<AccountingBehaviour, 'times'>>;

function takeOrder(db: Database) {
  const order = db.one<Order>('SELECT * FROM accounting_orders ORDER BY id LIMIT 1');
  if (!order) return;
  db.run('UPDATE accounting_orders SET times = times - 1 WHERE id = (SELECT MIN(id) FROM accounting_orders)');
  db.run('DELETE FROM accounting_orders WHERE times <= 0');
  return order;
}
