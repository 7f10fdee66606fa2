import {
  acceptAccountantInvitation,
  endAccountantAccess,
  endAccountantClient,
  getAccountantInvitation,
  getAccountantInviteLink,
  getAccountantPortfolio,
  searchClientDocuments,
  searchClientInvoices,
  type AccountantClient
} from '#contract/accountant.ts';
import type { Invoice, InvoiceSearchResult } from '#contract/invoices.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { listCompanyAccess } from '../core/access.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { handle, pageAddress } from '../core/handle.ts';
import { forbidden, notFound } from '../core/refusal.ts';
import { visitOf } from '../drive/nodes.ts';
import { answerQuestion } from '../drive/search.ts';
import { findInvoices, readInvoices, type PlacedInvoice } from '../invoices/search.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { followAccountant, type Call } from './makers.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'accountant.joined': { companyId: string; firm: string };
    /** The firm no longer keeps the company's books. */
    'accountant.left': { companyId: string; firmId: string };
  }
}

/** What a company lets its accountant do. */
const usualPermissions: PermissionKey[] = ['archive-document', 'ap-cases-read'];

/** A company has one accountant: a new one ends the old. */
export function setAccountant(
  db: Database,
  {
    clientId,
    firmId,
    permissions = usualPermissions
  }: { clientId: string; firmId: string; permissions?: PermissionKey[] },
  now: string,
  /** Who has decided it in the company's name. */
  by?: Call
) {
  if (accountantOf(db, clientId)?.id !== firmId) endWork(db, clientId, now);
  db.run(
    `INSERT INTO accountant_clients (accountant_id, client_id, permissions, since)
     VALUES (:firmId, :clientId, :permissions, :now)
     ON CONFLICT DO UPDATE SET permissions = :permissions, since = :now, ended_at = NULL`,
    { firmId, clientId, permissions: JSON.stringify(permissions), now }
  );
  followAccountant(db, clientId, by);
  const firm = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :firmId', { firmId })!;
  emit(db, 'accountant.joined', { companyId: clientId, firm: firm.name });
}

export function endAccountant(db: Database, clientId: string, now: string, firmId?: string) {
  const hasEnded = endWork(db, clientId, now, firmId);
  followAccountant(db, clientId);
  return hasEnded;
}

/** The firm that keeps the company's books, as logs name it. */
export const accountantOf = (db: Database, clientId: string) =>
  db.one<{ id: string; name: string }>(
    `SELECT id, name FROM accountant_clients JOIN companies ON id = accountant_id
     WHERE client_id = :clientId AND accountant_clients.ended_at IS NULL`,
    { clientId }
  );

function endWork(db: Database, clientId: string, now: string, firmId?: string) {
  const firm = accountantOf(db, clientId);
  if (!firm || (firmId && firm.id !== firmId)) return false;
  db.run(
    'UPDATE accountant_clients SET ended_at = :now WHERE client_id = :clientId AND accountant_id = :firmId',
    { now, clientId, firmId: firm.id }
  );
  emit(db, 'accountant.left', { companyId: clientId, firmId: firm.id });
  const people = db.all<{ userId: string }>(
    `SELECT user_id AS userId FROM members
     WHERE company_id = :firmId AND user_id NOT IN (SELECT user_id FROM members WHERE company_id = :clientId)`,
    { firmId: firm.id, clientId }
  );
  for (const { userId } of people) emit(db, 'member.removed', { companyId: clientId, userId });
  return true;
}

notifyOn('accountant.joined', {
  type: 'accountant_access',
  title: 'notifications.events.accountantJoined',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['users-manipulation'] }),
  groupKey: ({ companyId }) => `accountant:${companyId}`,
  content: ({ firm }) => ({ subtitle: firm, data: { path: '/company/settings?tab=access&subtab=users' } })
});

// ---- The firm's side

function requireFirm({ company }: Call) {
  if (company.type !== 'accountant') throw forbidden();
}

/** Each client as this caller may see it: with the rights that the client has given. */
function listClients(call: Call) {
  requireFirm(call);
  const rows = call.db.all<{ id: string; name: string; pib: string; city: string; since: string }>(
    `SELECT companies.id, name, pib, city, since FROM accountant_clients JOIN companies ON companies.id = client_id
     WHERE accountant_id = :id AND accountant_clients.ended_at IS NULL AND companies.ended_at IS NULL
     ORDER BY ${folded('name')}`,
    { id: call.company.id }
  );
  const companies = new Map(
    listCompanyAccess(call.db, call.caller, call.now).map((company) => [company.id, company])
  );
  return rows.flatMap((row) => {
    const access = companies.get(row.id);
    return access ? [{ ...row, access }] : [];
  });
}

handle(getAccountantPortfolio, (call) => {
  const { db, now } = call;
  const clients = listClients(call);
  const ids = JSON.stringify(clients.map(({ id }) => id));
  const count = (sql: string, values: { today?: string } = {}) => {
    const counts = db.all<{ company_id: string; count: number }>(
      `SELECT company_id, count(*) AS count ${sql} AND company_id IN (SELECT value FROM json_each(:ids))
       GROUP BY company_id`,
      { ids, ...values }
    );
    const byCompany = new Map(counts.map((row) => [row.company_id, row.count]));
    return (id: string) => byCompany.get(id) ?? 0;
  };
  const pending = count(
    "FROM invoices WHERE sales_type = 'purchase' AND e_invoice_status IN ('New', 'Sent', 'Seen')"
  );
  const overdue = count("FROM document_deadlines WHERE state = 'open' AND date < :today", {
    today: dayOf(now)
  });
  const invoices = count('FROM invoices WHERE TRUE');
  return {
    clients: clients.map(({ id, name, pib, city, since, access }): AccountantClient => ({
      company_id: id,
      name,
      pib,
      city,
      region: access.region,
      pending_invoices: pending(id),
      overdue_deadlines: overdue(id),
      total_invoices: invoices(id),
      since
    }))
  };
});

const offeredParties = 50;

handle(searchClientInvoices, (call) => {
  const { db, query } = call;
  const { company: owner, client_company: other, page = 1, per_page: perPage = 25, ...filters } = query;
  const found = listClients(call).map(({ id, name }) => ({
    id,
    name,
    // Of each client as many as the page could show.
    result: findInvoices(db, id, {
      ...filters,
      ...(other && { company: other }),
      page: 1,
      per_page: page * perPage
    })
  }));
  const chosen = owner ? found.filter(({ name }) => name === owner) : found;
  const types = new Map<Invoice['type'], number>();
  const statuses = new Map<string, number>();
  const parties = new Map<string, InvoiceSearchResult['companies'][number]>();
  for (const { result } of chosen) {
    for (const { type, count } of result.type_counts) types.set(type, (types.get(type) ?? 0) + count);
    for (const { status, count } of result.status_counts)
      statuses.set(status, (statuses.get(status) ?? 0) + count);
    if (parties.size < offeredParties) for (const party of result.parties()) parties.set(party.name, party);
  }
  const rows = chosen
    .flatMap(({ id, name, result }) =>
      result.page().map((row) => ({ ...row, owner: { owner_company_id: id, owner_company: name } }))
    )
    .sort(query.sort_dir === 'asc' ? inOrder : (a, b) => inOrder(b, a))
    .slice((page - 1) * perPage, page * perPage);
  const invoices = readInvoices(
    db,
    rows.map(({ id }) => id)
  );
  return {
    type_counts: [...types].map(([type, count]) => ({ type, count })),
    status_counts: [...statuses].map(([status, count]) => ({ status, count })),
    client_companies: [...parties.values()].slice(0, offeredParties),
    owner_companies: found.map(({ name, result }) => ({ name, count: result.total_items })),
    total_items: chosen.reduce((sum, { result }) => sum + result.total_items, 0),
    data: invoices.map((invoice, place) => ({ ...invoice, ...rows[place]!.owner }))
  };
});

function inOrder(one: PlacedInvoice, other: PlacedInvoice) {
  for (const key of ['place', 'day', 'id'] as const)
    if (one[key] !== other[key]) return one[key] < other[key] ? -1 : 1;
  return 0;
}

handle(searchClientDocuments, (call) => {
  const { db, query } = call;
  const clients = listClients(call).filter(({ id }) => !query.client_id || id === query.client_id);
  const visit = visitOf(call);
  const results = clients.flatMap(({ id, name }) =>
    answerQuestion(visit, id, query.q)
      .results.slice(0, 25)
      .map((hit) => ({
        ...hit,
        company_id: id,
        company_name: name,
        doc_date:
          db.one<{ doc_date: string }>('SELECT doc_date FROM drive_facts WHERE node_id = :id', {
            id: Number(hit.id)
          })?.doc_date ?? ''
      }))
  );
  return { results: results.slice(0, 100) };
});

// ---- How a client comes to a firm, and leaves it

/**
 * The same for a firm at all times, so that a link on paper goes on working. Only this service can make it. With a dot
 * in it, the page's address would look like that of a file.
 */
const tokenOf = (db: Database, firmId: string) => `${firmId}~${db.vault.derive(`accountant ${firmId}`)}`;

handle(getAccountantInviteLink, (call) => {
  requireFirm(call);
  return { url: pageAddress(call, `/accountant/${tokenOf(call.db, call.company.id)}`) };
});

function findFirm(db: Database, token: string) {
  const firmId = token.split('~')[0]!;
  const firm =
    token === tokenOf(db, firmId) &&
    db.one<{ id: string; name: string; pib: string }>(
      "SELECT id, name, pib FROM companies WHERE id = :firmId AND type = 'accountant' AND ended_at IS NULL",
      { firmId }
    );
  if (!firm) throw notFound('This invitation');
  return firm;
}

handle(getAccountantInvitation, ({ db, company, params }) => {
  const firm = findFirm(db, params.accountantToken);
  const present = accountantOf(db, company.id);
  return {
    firm_name: firm.name,
    firm_pib: firm.pib,
    permissions: usualPermissions,
    replaces: present && present.id !== firm.id ? present.name : ''
  };
});

handle(acceptAccountantInvitation, (call) => {
  const { db, company, user, params, now } = call;
  const firm = findFirm(db, params.accountantToken);
  if (firm.id === company.id) throw forbidden();
  call.actedFor(user.id, company.id, firm.name);
  setAccountant(db, { clientId: company.id, firmId: firm.id }, now, call);
});

handle(endAccountantAccess, ({ db, company, user, now, actedFor }) => {
  actedFor(user.id, company.id, accountantOf(db, company.id)?.name);
  endAccountant(db, company.id, now);
});

handle(endAccountantClient, (call) => {
  requireFirm(call);
  const { db, company, params, now } = call;
  if (!endAccountant(db, params.clientId, now, company.id)) throw notFound('This client');
});
