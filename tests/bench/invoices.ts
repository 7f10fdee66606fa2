import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const count = 100_000;
const limit = 15;

/** Whoever looks at 25 rows waits for 25 rows, however many a company has. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const { id: neighbour } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '100948572'`)!;
    db.transaction(() => fillUp(db, id));
    const sales = `/company/${id}/invoices/search?sales_type=sales&exclude_foreign=true`;
    const paths = {
      'first rows': sales,
      'search by name': `${sales}&search=metal`,
      'search by number': `${sales}&search=C-0123`,
      'sorted by due date': `${sales}&sort_by=invoice_due_date`,
      'sorted by creation': `${sales}&sort_by=created_at&sort_dir=asc`,
      'one category': `${sales}&expense_category=fuel`,
      'one quarter': `${sales}&date_from=2026-04-01&date_to=2026-06-30&status=Approved`,
      'one buyer': `${sales}&company=Kupac 77&date_from=2026-04-01`,
      'companies of the filter': `/company/${id}/invoices/companies?sales_type=sales&search=77`,
      advances: `/company/${id}/advances`,
      home: `/company/${id}/control-center`,
      'home of the neighbour': `/company/${neighbour}/control-center`,
      'partners of the picker': `/company/${id}/partners/search?search=metal`,
      notifications: '/notifications?limit=25'
    };
    const figures: Figure[] = [];
    const owner = await signIn(address, 'milica.saric');
    const other = await signIn(address, 'vrsac.prodaja');
    for (const [name, path] of Object.entries(paths)) {
      const headers = path.includes(neighbour) ? other : owner;
      const time = await middleTime(async () => {
        const response = await fetch(`${address}/v1${path}`, { headers });
        const answer = await response.text();
        if (!response.ok || answer.length < 20) throw new Error(`${path} answered ${answer}`);
      }, 25);
      figures.push({
        name: `${name}, with ${count.toLocaleString('en')} invoices`,
        value: `${time.toFixed(1)} ms`,
        limit: `at most ${limit} ms`,
        ok: time <= limit
      });
    }
    return figures;
  } finally {
    await stop();
  }
}

/** Copies a company's sample invoices, spread over a year and 3,000 buyers; with its partners and the news of them. */
function fillUp(db: Database, companyId: string) {
  const copied = `type, is_foreign, status, e_invoice_status, client_mb, total_amount, total_to_pay, currency, created_at`;
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  db.run(
    `${numbers}, samples AS MATERIALIZED (
       SELECT ${copied}, row_number() OVER () AS place, COUNT(*) OVER () AS places
       FROM invoices WHERE company_id = :companyId AND sales_type = 'sales')
     INSERT INTO invoices (id, company_id, sales_type, invoice_number, invoice_date, invoice_due_date,
       client_firm_name, client_sort_name, client_pib, expense_category, search_text, ${copied})
     SELECT 'copy-' || n, :companyId, 'sales', 'C-' || printf('%06d', n), date('2026-01-01', '+' || (n / 274) || ' days'),
       date('2026-01-01', '+' || (n / 274 + 15 + n % 30) || ' days'), buyer, lower(buyer), 200000000 + n % 3000,
       iif(n % 40 = 0, 'fuel', ''), 'c-' || printf('%06d', n) || ' ' || lower(buyer) || ' ' || (200000000 + n % 3000), ${copied}
     FROM (SELECT n, iif(n % 7 = 0, 'Metal ', 'Kupac ') || (n % 3000) AS buyer FROM numbers)
       JOIN samples ON place = 1 + n % places`,
    { companyId, count }
  );
  db.run(
    `INSERT INTO advances (invoice_id, tax_category, tax, amount, used)
     SELECT id, 'S20', '20', max(0, total_to_pay), 0 FROM invoices WHERE type = '386' AND id LIKE 'copy-%'`
  );
  db.run(
    `${numbers} INSERT INTO invoice_events (invoice_id, previous_status, new_status, event_at, created_at)
     SELECT 'copy-' || n, '', 'Sent', strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || n || ' seconds'), '' FROM numbers`,
    { count }
  );
  db.run(
    `${numbers} INSERT INTO partners (id, company_id, firm_name, pib)
     SELECT 'copy-' || n, :companyId, iif(n % 7 = 0, 'Metal ', 'Kupac ') || n, 200000000 + n FROM numbers`,
    { companyId, count: 20_000 }
  );
  db.run(
    `${numbers} INSERT INTO notifications (id, user_id, company_id, notification_type, category, group_key, title,
       subtitle, body, text_values, importance, desktop_notice, subject, occurred_at)
     SELECT 'copy-' || n, users.id, :companyId, 'invoice_received', 'invoices', :companyId || ':invoice:' || (n / 2), 'x',
       '', '', '{}', 'normal', 1, '{}', strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-' || n || ' seconds')
     FROM numbers JOIN users ON username = 'milica.saric'`,
    { companyId, count }
  );
}
