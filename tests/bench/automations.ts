import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const rules = 500;
const queue = 20_000;
const clients = 200;
const uploads = 40;

/** Rules cost the one who uploads nothing, and an accountant sees all clients as one company. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const firm = db.one<{ id: string }>(`SELECT id FROM companies WHERE type = 'accountant'`)!;
    const visitor = async (name: string, companyId: string) => {
      const headers = { ...(await signIn(address, name)), company_id: companyId };
      return async (path: string, options: RequestInit = {}) => {
        const response = await fetch(`${address}/v1${path}`, { ...options, headers });
        const answer = await response.text();
        if (!response.ok) throw new Error(`${path} answered ${answer}`);
      };
    };
    const ask = await visitor('milica.saric', id);
    const askAsAccountant = await visitor('ana.kovac', firm.id);
    const { folder } = db.one<{ folder: number }>(
      'SELECT root_id AS folder FROM drive_workspaces WHERE company_id = :id AND is_system = 0 LIMIT 1',
      { id }
    )!;
    let number = 0;
    const upload = () => {
      number += 1;
      const form = new FormData();
      form.set('file', new Blob([`Beleška ${number}`]), `Beleška ${number}.txt`);
      return ask(`/drive/nodes/${folder}/upload`, { method: 'POST', body: form });
    };

    const before = await middleTime(upload, uploads);
    db.transaction(() => fillUp(db, id, firm.id));
    const after = await middleTime(upload, uploads);
    const growth = after / before;
    const figures: Figure[] = [
      {
        name: `upload beside ${rules} rules that share`,
        value: `${growth.toFixed(2)} times`,
        limit: 'takes less than 1.3 times as long as with none',
        ok: growth < 1.3
      }
    ];
    const time = async (name: string, limit: number, work: () => Promise<void>) => {
      const taken = await middleTime(work, 9);
      figures.push({
        name,
        value: `${taken.toFixed(1)} ms`,
        limit: `at most ${limit} ms`,
        ok: taken <= limit
      });
    };
    const items = `/company/${id}/accountant-delivery/items`;
    await time('queue of 20,000 documents for the accountant', 15, () => ask(items));
    await time('those of them to be looked through', 15, () => ask(`${items}?status=needs_review`));
    await time('sums of 200 clients', 100, () => askAsAccountant('/knjigovodja/portfolio'));
    const invoices = '/knjigovodja/invoices/search?sales_type=purchase';
    await time('invoices of 200 clients', 100, () => askAsAccountant(invoices));
    await time('search in them', 100, () => askAsAccountant(`${invoices}&search=metal%2012`));
    await time('search in the documents of 200 clients', 100, () =>
      askAsAccountant('/knjigovodja/documents/search?q=ugovor')
    );
    return figures;
  } finally {
    await stop();
  }
}

/** Rules for many folders, a queue that nobody has looked through, and clients with 500 invoices each. */
function fillUp(db: Database, companyId: string, firmId: string) {
  const numbers = 'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT :count)';
  db.run(
    `${numbers} INSERT INTO share_workflows (id, company_id, name, trigger_types, scope, allow_download, watermark,
       notify_internally, is_active, created_at)
     SELECT 10000 + n, :companyId, 'Pravilo ' || n, '["file_uploaded"]',
       json_object('document_type_ids', json('[]'), 'folder_ids', json_array('folder-' || n), 'invoice_types', json('[]')),
       1, 0, 0, 1, '2026-01-01T00:00:00.000Z' FROM numbers`,
    { companyId, count: rules }
  );
  db.run(
    `INSERT INTO share_workflow_targets (company_id, trigger_type, target, workflow_id)
     SELECT company_id, 'file_uploaded', scope ->> '$.folder_ids[0]', id FROM share_workflows WHERE id > 10000`
  );
  db.run(
    `INSERT INTO delivery_rules (id, company_id, name, source_kind, doc_types, is_enabled, preferences_version, destination)
     VALUES ('bench', :companyId, 'Sve fakture', 'manual', '["purchase_invoice"]', 1, 1,
       '{"require_review":true,"send_to_linked":false,"extra_emails":["ana.kovac@bilansplus.rs"],"schedule":{"type":"daily","weekdays":[],"day_of_month":1,"hour":18}}')`,
    { companyId }
  );
  db.run(
    `${numbers} INSERT INTO delivery_items (id, company_id, rule_id, name, doc_type, doc_id, status, recipients, created_at)
     SELECT 'bench-' || n, :companyId, 'bench', 'U-' || n, 'purchase_invoice', 'bench-' || n,
       iif(n % 4, 'needs_review', 'ready'), '["ana.kovac@bilansplus.rs"]', strftime('%FT%TZ', 1700000000 + n * 60, 'unixepoch')
     FROM numbers`,
    { companyId, count: queue }
  );
  const values = { count: clients };
  db.run(
    `${numbers} INSERT INTO companies (id, name, region, pib, mb, country, default_currency, created_at)
     SELECT 'client-' || n, 'Klijent ' || n, 'rs', 300000000 + n, 30000000 + n, 'RS', 'RSD', '2026-01-01T00:00:00.000Z'
     FROM numbers`,
    values
  );
  db.run(
    `${numbers} INSERT INTO accountant_clients (accountant_id, client_id, permissions, since)
     SELECT :firmId, 'client-' || n, '["*"]', '2026-01-01T00:00:00.000Z' FROM numbers`,
    { ...values, firmId }
  );
  db.run(
    `${numbers} INSERT INTO invoices (id, company_id, sales_type, type, is_foreign, status, e_invoice_status, invoice_number,
       invoice_date, invoice_due_date, client_firm_name, client_sort_name, client_pib, total_amount, total_to_pay, currency,
       created_at, search_text)
     SELECT 'client-' || n, 'client-' || (1 + n % ${clients}), 'purchase', '380', 0, 'received', iif(n % 20, 'Approved', 'New'),
       'U-' || n, day, date(day, '+15 days'), name, lower(name), 200000000 + n % 300, 1000 + n, 1200 + n, 'RSD', day,
       'u-' || n || ' ' || lower(name)
     FROM (SELECT n, date('2026-12-01', '-' || (n / 300) || ' days') AS day, 'Metal ' || (n % 300) AS name FROM numbers)`,
    { count: clients * 500 }
  );
}
