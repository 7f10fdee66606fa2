import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const count = 100_000;
const limit = 15;
const searchLimit = 100;

/** Receipts, payables and partners of a company that has had them for years. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    db.transaction(() => fillUp(db, id));
    const someIds = Array.from({ length: 50 }, (_, place) => `copy-${1 + place * 1900}`).join();
    const paths = {
      receipts: '/fiscal-receipts',
      'receipts of a quarter': '/fiscal-receipts?date_from=2025-04-01&date_to=2025-07-01',
      'receipts by amount': '/fiscal-receipts?sort=-total_amount',
      'search for a receipt': '/fiscal-receipts?q=busilica%20metal',
      'search for a seller’s receipts': '/fiscal-receipts?q=prodavnica',
      'search by two letters': '/fiscal-receipts?q=77',
      'what receipts come to': '/fiscal-receipts/summary',
      'what those of a year come to': '/fiscal-receipts/summary?date_from=2025-01-01&date_to=2026-01-01',
      'sellers of receipts': '/fiscal-receipts/vendors',
      warranties: '/fiscal-receipts/warranties',
      payables: `/company/${id}/ap/cases`,
      'own payables': `/company/${id}/ap/cases?mine=true`,
      'search for a payable': `/company/${id}/ap/cases?q=metal%20123`,
      'readiness of payables': `/company/${id}/ap/readiness`,
      'partners by their ids': `/company/${id}/partners/search?limit=50&ids=${someIds}`,
      'search for a partner': `/company/${id}/partners/search?search=metal%2077`,
      'a dispatch advice': '/document/despatch-advice/otpremnica/copy-50000',
      'spending of a year': `/company/${id}/spending?date_from=2025-01-01&date_to=2026-01-01`
    };
    const headers = { ...(await signIn(address, 'milica.saric')), company_id: id };
    const figures: Figure[] = [];
    for (const [name, path] of Object.entries(paths)) {
      const time = await middleTime(async () => {
        const response = await fetch(`${address}/v1${path}`, { headers });
        const answer = await response.text();
        if (!response.ok) throw new Error(`${path} answered ${answer}`);
      }, 9);
      const most = name.startsWith('search') ? searchLimit : limit;
      figures.push({
        name: `${name}, with ${count.toLocaleString('en')} of each`,
        value: `${time.toFixed(1)} ms`,
        limit: `at most ${most} ms`,
        ok: time <= most
      });
    }
    return figures;
  } finally {
    await stop();
  }
}

/** Receipts of three years from 1,000 shops, and received invoices of 3,000 suppliers, most of them paid long ago. */
function fillUp(db: Database, companyId: string) {
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  const values = { companyId, count };
  const shop = "iif(n % 7 = 0, 'Metal ', 'Prodavnica ') || (n % 1000)";
  const goods = "iif(n % 50 = 0, 'Bušilica', 'Vijci') || ' ' || (n % 900)";
  db.run(
    `${numbers} INSERT INTO fiscal_receipts (id, company_id, issued_at, issued_on, vendor_name, vendor_tin, buyer_tin,
       buyer_raw, invoice_number, pfr_number, cashier, location_name, address, journal, items, payments, verification_url,
       total_amount, currency, ai_category, purpose, is_warranty, warranty_years, warranty_until, is_pending, search_text,
       created_at)
     SELECT 'copy-' || n, :companyId, day || 'T10:00:00.000Z', day, ${shop}, 100000000 + n % 1000,
       iif(n % 3, '108734526', ''), '', '', 'COPY-' || n, 'Ana', 'Centar', 'Glavna 1', printf('%.900c', 'x'),
       json_array(json_object('name', ${goods}, 'vat_label', 'Đ', 'quantity', 1, 'unit_price', 5, 'total', 5)), '[]', '',
       500 + n % 90000, 'RSD', 'category-' || (n % 12), iif(n % 4, 'business', ''), n % 20 = 0, 2,
       iif(n % 20 = 0, date(day, '+2 years'), NULL), 0, lower(${shop} || ' ' || replace(${goods}, 'š', 's') || ' copy-' || n), day
     FROM (SELECT n, date('now', '-' || (n / 92) || ' days') AS day FROM numbers)`,
    values
  );
  db.run(
    `${numbers} INSERT INTO partners (id, company_id, firm_name, pib, search_text)
     SELECT 'copy-' || n, :companyId, name, 200000000 + n, lower(name) || ' ' || (200000000 + n)
     FROM (SELECT n, iif(n % 7 = 0, 'Metal ', 'Dobavljač ') || n AS name FROM numbers)`,
    values
  );
  db.run(
    `${numbers} INSERT INTO invoices (id, company_id, sales_type, type, is_foreign, status, invoice_number, invoice_date,
       invoice_due_date, client_firm_name, client_sort_name, client_pib, total_amount, total_to_pay, currency, created_at,
       search_text)
     SELECT 'copy-' || n, :companyId, 'purchase', '380', 0, 'received', 'U-' || n, day, date(day, '+15 days'), name, lower(name),
       200000000 + n % 3000, 1000 + n, 1200 + n, 'RSD', day, 'u-' || n || ' ' || lower(name) || ' ' || (200000000 + n % 3000)
     FROM (SELECT n, date('now', '-' || (n / 92) || ' days') AS day,
             iif(n % 7 = 0, 'Metal ', 'Dobavljač ') || (n % 3000) AS name FROM numbers)`,
    values
  );
  db.run(
    `${numbers} INSERT INTO despatch_advices (id, company_id, number, doc_kind, direction, status, issue_date, partner_name,
       partner_pib, content, search_text, created_at)
     SELECT 'copy-' || n, :companyId, 'O-' || n, 'DESPATCH', 'IN', 'Fulfilled', day, 'Dobavljač', 200000000 + n % 3000,
       '{"items":[]}', 'o-' || n, day
     FROM (SELECT n, date('now', '-' || (n / 92) || ' days') AS day FROM numbers)`,
    values
  );
  db.run(
    `INSERT INTO ap_cases (id, company_id, invoice_id, state, invoice_number, supplier_name, supplier_pib, due_date, amount,
       currency, search_text, place, is_open, opened_at)
     SELECT id, company_id, id, iif(is_open, iif(n % 5, 'ready', 'awaiting_approval'), 'posted'), invoice_number,
       client_firm_name, client_pib, invoice_due_date, total_to_pay, currency, search_text,
       iif(is_open, '0' || invoice_due_date, '1' || (99999999 - replace(invoice_due_date, '-', ''))), is_open, created_at
     FROM (SELECT *, substr(id, 6) + 0 AS n, substr(id, 6) + 0 < 20000 AS is_open FROM invoices WHERE id LIKE 'copy-%')`
  );
}
