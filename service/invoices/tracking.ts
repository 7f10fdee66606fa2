import { advanceStates, type trackAdvances } from '#contract/invoices.ts';
import type { Answer, Query } from '#contract/endpoint.ts';
import { exchangeSyncJob } from '#contract/exchange.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { isPending, money } from './records.ts';

type Tracking = Answer<typeof trackAdvances>;
type State = (typeof advanceStates)[number];
/** The advances of one currency and state, and how many of them the search means. */
type Group = { currency: string; state: State; count: number; total: number; used: number; meant: number };
type Row = {
  id: string;
  invoice_number: string;
  invoice_date: string;
  client_firm_name: string;
  client_pib: string;
  currency: string;
  e_invoice_status: string;
  amount: number;
  used: number;
  state: State;
};

const stateSql = `CASE WHEN status IN ('void', 'storno') OR e_invoice_status = 'Rejected' THEN 'inactive'
  WHEN used = 0 THEN 'open' WHEN used < amount THEN 'partial' ELSE 'used' END`;
const advancesSql = `FROM invoices INDEXED BY advances_of_company CROSS JOIN advances ON invoice_id = invoices.id
  WHERE company_id = :companyId AND sales_type = 'sales' AND type = '386'`;
const isMeant = 'instr(search_text, :search) > 0 AND invoice_date BETWEEN :from AND :to';

export function trackCompanyAdvances(
  db: Database,
  companyId: string,
  {
    state,
    search = '',
    date_from: from,
    date_to: to,
    page = 1,
    per_page: perPage = 25
  }: Query<typeof trackAdvances>
): Tracking {
  const filter = { companyId, search: foldText(search), from: from ?? '0000', to: to ?? '9999' };
  const groups = db.all<Group>(
    `SELECT currency, ${stateSql} AS state, COUNT(*) AS count, SUM(amount) AS total, SUM(used) AS used,
       SUM(${isMeant}) AS meant
     ${advancesSql} GROUP BY currency, state`,
    filter
  );
  const countOf = (wanted: State) =>
    groups.filter((group) => group.state === wanted).reduce((sum, { meant }) => sum + meant, 0);
  const counts = advanceStates.map((name) => ({ state: name, count: countOf(name) }));
  const total = counts
    .filter((counted) => !state || counted.state === state)
    .reduce((sum, { count }) => sum + count, 0);
  const pages = Math.ceil(total / perPage);
  const rows = db.all<Row>(
    `SELECT id, invoice_number, invoice_date, client_firm_name, client_pib, currency, e_invoice_status, amount, used,
       ${stateSql} AS state
     ${advancesSql} AND ${isMeant} AND (:state IS NULL OR state = :state)
     ORDER BY invoice_date DESC, id DESC LIMIT :limit OFFSET :offset`,
    { ...filter, state, limit: perPage, offset: (page - 1) * perPage }
  );
  return {
    data: withUses(db, rows),
    total_items: total,
    page,
    total_pages: pages,
    has_next: page < pages,
    summary: summarise(groups),
    state_counts: Object.fromEntries(
      counts.filter(({ count }) => count > 0).map((counted) => [counted.state, counted.count])
    ),
    verification: verify(db, companyId)
  };
}

/** Of all advances, whatever the list is narrowed to; the currency of most of them comes first. */
function summarise(groups: Group[]): Tracking['summary'] {
  const currencies = [...new Set(groups.map(({ currency }) => currency))].map((currency) => {
    const own = groups.filter((group) => group.currency === currency);
    const sum = (valueOf: (group: Group) => number) => own.reduce((all, group) => all + valueOf(group), 0);
    const rest = sum(({ total, used }) => total - used);
    const inactive = sum(({ state, total, used }) => (state === 'inactive' ? total - used : 0));
    return {
      currency,
      count: sum(({ count }) => count),
      total_amount: money(sum(({ total }) => total)),
      used_amount: money(sum(({ used }) => used)),
      balance_amount: money(rest - inactive),
      inactive_amount: money(inactive)
    };
  });
  return currencies.sort((a, b) => b.count - a.count);
}

type Use = {
  advance_id: string;
  id: string;
  invoice_number: string;
  invoice_date: string;
  currency: string;
  amount: number;
  created_at: string;
  released_at: string | null;
  e_invoice_status: string;
};
type Step = { invoice_id: string; previous_status: string; new_status: string; event_at: string };

function withUses(db: Database, rows: Row[]): Tracking['data'] {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const uses = db.all<Use>(
    `SELECT target_id AS advance_id, invoices.id, invoice_number, invoice_date, currency, amount,
       invoice_links.created_at, released_at, e_invoice_status
     FROM invoice_links JOIN invoices ON invoices.id = invoice_links.invoice_id
     WHERE target_id IN (SELECT value FROM json_each(:ids)) AND link_type = 'advance_applied'
     ORDER BY invoice_links.id`,
    { ids }
  );
  const steps = db.all<Step>(
    `SELECT invoice_id, previous_status, new_status, event_at FROM invoice_events
     WHERE invoice_id IN (SELECT value FROM json_each(:ids)) ORDER BY id`,
    { ids }
  );
  return rows.map((row) => {
    const own = uses.filter((use) => use.advance_id === row.id);
    return {
      id: row.id,
      invoice_number: row.invoice_number,
      invoice_date: row.invoice_date,
      partner_name: row.client_firm_name,
      partner_pib: row.client_pib,
      currency: row.currency,
      original_amount: money(row.amount),
      used_amount: money(row.used),
      remaining_amount: money(row.amount - row.used),
      state: row.state,
      released: own.some((use) => use.released_at !== null),
      restricted: row.state === 'inactive' || isPending(row.e_invoice_status),
      usages: own.map((use) => ({
        id: use.id,
        invoice_number: use.invoice_number,
        invoice_date: use.invoice_date,
        amount: money(use.amount),
        currency: use.currency,
        pending: isPending(use.e_invoice_status),
        released: use.released_at !== null
      })),
      history: historyOf(
        own,
        steps.filter((step) => step.invoice_id === row.id)
      )
    };
  });
}

/** What became of an advance, newest first. */
function historyOf(uses: Use[], steps: Step[]): Tracking['data'][number]['history'] {
  const ofUse = (use: Use, kind: 'linked' | 'released', at: string) => ({
    kind,
    source: 'invoice' as const,
    previous_status: '',
    status: use.e_invoice_status,
    event_at: at,
    invoice_id: use.id,
    invoice_number: use.invoice_number,
    amount: money(use.amount),
    currency: use.currency
  });
  const entries = [
    ...uses.map((use) => ofUse(use, 'linked', use.created_at)),
    ...uses.flatMap((use) => (use.released_at ? [ofUse(use, 'released', use.released_at)] : [])),
    ...steps.map((step) => ({
      kind: 'status' as const,
      source: 'exchange' as const,
      previous_status: step.previous_status,
      status: step.new_status,
      event_at: step.event_at,
      invoice_id: '',
      invoice_number: '',
      amount: null,
      currency: ''
    }))
  ];
  return entries.sort((a, b) => b.event_at.localeCompare(a.event_at));
}

/**
 * Links are made with the invoice itself, so all that can be open is the exchange's word on an invoice: one that it
 * hasn't taken up yet, or whose answer was lost.
 */
function verify(db: Database, companyId: string): Tracking['verification'] {
  const open = db.one<{ pending: number; unprocessed: number; lost: number }>(
    `SELECT COUNT(*) AS pending, COUNT(*) FILTER (WHERE e_invoice_status = 'New') AS unprocessed,
       COUNT(*) FILTER (WHERE e_invoice_id IS NULL) AS lost
     FROM invoices INDEXED BY invoices_underway CROSS JOIN invoice_links ON invoice_id = invoices.id
     WHERE company_id = :companyId AND sales_type = 'sales' AND link_type = 'advance_applied'
       AND released_at IS NULL AND e_invoice_status IN ('New', 'Sending')`,
    { companyId }
  )!;
  const checked = db.one<{ at: string | null }>(
    `SELECT MAX(finished_at) AS at FROM jobs WHERE type = :type AND company_id = :companyId`,
    { type: exchangeSyncJob, companyId }
  )!;
  return {
    unresolved: open.pending,
    failed: 0,
    worker_checked_at: checked.at,
    checked_at: checked.at,
    retry_ready: 0,
    next_retry_at: null,
    unprocessed: open.unprocessed,
    pending: open.pending,
    sef_unavailable: 0,
    sef_rate_limited: 0,
    sef_auth: 0,
    sef_config: 0,
    sef_timeout: open.lost,
    sef_not_ready: 0,
    invalid_document: 0,
    identity_mismatch: 0,
    history_pending_days: 0
  };
}
