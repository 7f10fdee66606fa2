import { advanceStates, type trackAdvances } from '#contract/invoices.ts';
import type { Answer, Query } from '#contract/endpoint.ts';
import { exchangeSyncJob } from '#contract/exchange.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { isPending, money } from './records.ts';

type Tracking = Answer<typeof trackAdvances>;
type State = (typeof advanceStates)[number];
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

/** All advances of a company, each with the state that its filter buttons count. */
const advancesSql = `
  SELECT id, invoice_number, invoice_date, client_firm_name, client_pib, currency, e_invoice_status, amount, used,
    search_text, CASE WHEN status IN ('void', 'storno') OR e_invoice_status = 'Rejected' THEN 'inactive'
      WHEN used = 0 THEN 'open' WHEN used < amount THEN 'partial' ELSE 'used' END AS state
  FROM invoices JOIN advances ON advances.invoice_id = invoices.id
  WHERE company_id = :companyId AND sales_type = 'sales'`;

const filteredSql = `
  SELECT * FROM (${advancesSql})
  WHERE instr(search_text, :search) > 0 AND invoice_date BETWEEN :from AND :to`;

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
  const counts = db.all<{ state: State; count: number }>(
    `SELECT state, COUNT(*) AS count FROM (${filteredSql}) GROUP BY state`,
    filter
  );
  const total = counts
    .filter((counted) => !state || counted.state === state)
    .reduce((sum, { count }) => sum + count, 0);
  const pages = Math.ceil(total / perPage);
  const rows = db.all<Row>(
    `SELECT * FROM (${filteredSql}) WHERE :state IS NULL OR state = :state
     ORDER BY invoice_date DESC, id DESC LIMIT :limit OFFSET :offset`,
    { ...filter, state, limit: perPage, offset: (page - 1) * perPage }
  );
  return {
    data: withUses(db, rows),
    total_items: total,
    page,
    total_pages: pages,
    has_next: page < pages,
    summary: summarise(db, companyId),
    state_counts: Object.fromEntries(counts.map((counted) => [counted.state, counted.count])),
    verification: verify(db, companyId)
  };
}

function summarise(db: Database, companyId: string): Tracking['summary'] {
  const sums = db.all<{ currency: string; count: number; total: number; used: number; inactive: number }>(
    `SELECT currency, COUNT(*) AS count, SUM(amount) AS total, SUM(used) AS used,
       SUM(iif(state = 'inactive', amount - used, 0)) AS inactive
     FROM (${advancesSql}) GROUP BY currency ORDER BY count DESC`,
    { companyId }
  );
  return sums.map(({ currency, count, total, used, inactive }) => ({
    currency,
    count,
    total_amount: money(total),
    used_amount: money(used),
    balance_amount: money(total - used - inactive),
    inactive_amount: money(inactive)
  }));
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
     FROM invoice_links JOIN invoices ON invoices.id = invoice_links.invoice_id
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
