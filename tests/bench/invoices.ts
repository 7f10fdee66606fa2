import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const sizes = { some: 5_000, many: 20_000 };
const limit = 50;

/** How a company's invoice list answers when it is long: its first page, and a search with many conditions. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { id } = service.db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const headers = await signIn(address, 'milica.saric');
    const search = async (query: string) => {
      const response = await fetch(`${address}/v1/company/${id}/invoices/search?${query}`, { headers });
      const { data } = (await response.json()) as { data: unknown[] };
      if (data.length === 0) throw new Error(`Nothing found by ${query}`);
    };
    const queries = {
      'first rows': 'sales_type=sales&exclude_foreign=true',
      'combined filter':
        'sales_type=sales&exclude_foreign=true&search=metal&status=Approved&type=380' +
        '&date_from=2026-02-01&date_to=2026-08-31&amount_min=1000&sort_by=total_to_pay'
    };
    const figures: Figure[] = [];
    const times: Record<string, number> = {};
    for (const count of Object.values(sizes)) {
      fillUp(service.db, id, count);
      for (const [name, query] of Object.entries(queries)) {
        const time = await middleTime(() => search(query), 25);
        if (count === sizes.many) {
          const growth = time / times[name]!;
          figures.push({
            name: `${name} of ${count.toLocaleString('en')} invoices`,
            value: `${time.toFixed(1)} ms`,
            limit: `at most ${limit} ms; ${growth.toFixed(1)} × the time for a quarter of them`,
            ok: time <= limit && growth < sizes.many / sizes.some
          });
        }
        times[name] = time;
      }
    }
    return figures;
  } finally {
    await stop();
  }
}

/** Copies the company's sample invoices until there are so many, spread over a year. */
function fillUp(db: Database, companyId: string, count: number) {
  const copied = `type, is_foreign, status, e_invoice_status, client_firm_name, client_sort_name, client_pib, client_mb,
    total_amount, total_to_pay, currency, created_at, search_text`;
  db.run(
    `WITH RECURSIVE copies (number) AS (SELECT 1 UNION ALL SELECT number + 1 FROM copies LIMIT 200),
       samples AS (SELECT * FROM invoices
                   WHERE company_id = :companyId AND sales_type = 'sales' AND id NOT LIKE 'copy-%')
     INSERT INTO invoices (id, company_id, sales_type, invoice_number, invoice_date, ${copied})
     SELECT 'copy-' || :count || '-' || number || '-' || id, company_id, sales_type, 'C-' || number,
       date('2026-01-01', '+' || ((number * 37 + total_to_pay) % 365) || ' days'), ${copied}
     FROM copies, samples
     LIMIT :count - (SELECT COUNT(*) FROM invoices WHERE company_id = :companyId AND sales_type = 'sales')`,
    { companyId, count }
  );
}
