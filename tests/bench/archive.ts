import { mostEntriesListed } from '#contract/archive-books.ts';
import { mostRegistryEntries } from '#contract/registry-book.ts';
import type { Database } from '#service/core/database.ts';
import { startTemporaryService } from '#service/temporary.ts';
import { signIn } from '../sign-in.ts';
import { middleTime, type Figure } from './figure.ts';

const entryCount = 20_000;
const documentCount = 100_000;
const registryCount = 100_000;
const registryYear = 2010;
const year = 2022;

/** A large archive book opens as a small one does, and nobody waits while it is synchronised. */
export async function measure(): Promise<Figure[]> {
  const { address, service, stop } = await startTemporaryService();
  try {
    const { db } = service;
    const { id } = db.one<{ id: string }>(`SELECT id FROM companies WHERE pib = '108734526'`)!;
    const headers = {
      ...(await signIn(address, 'milica.saric')),
      company_id: id,
      'Content-Type': 'application/json'
    };
    const ask = async <Answer>(path: string, body?: object) => {
      const response = await fetch(`${address}/v1${path}`, {
        headers,
        ...(body && { method: 'POST', body: JSON.stringify(body) })
      });
      const answer = await response.text();
      if (!response.ok) throw new Error(`${path} answered ${answer}`);
      return JSON.parse(answer) as Answer;
    };
    const timed = async (name: string, limit: number, path: string, rounds = 9) => {
      const time = await middleTime(() => ask(path), rounds);
      return { name, value: `${time.toFixed(1)} ms`, limit: `at most ${limit} ms`, ok: time <= limit };
    };

    const types = db.all<{ id: string }>(
      `SELECT types.id FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
       WHERE company_id = :id`,
      { id }
    );
    const book = await ask<{ id: string }>('/company/arhivska-knjiga', {
      name: 'Arhivska knjiga',
      year,
      document_types: JSON.stringify(types.map((type) => type.id)),
      company_id: id
    });
    fillBook(db, book.id);
    const items = `/company/${id}/arhivska-knjiga/${book.id}/items`;
    const figures = [
      await timed('archive book with 20,000 entries', 60, items),
      await timed('a search in it', 60, `${items}?search=putni%2019`),
      await timed('a piece of it for an export', 300, `${items}?per_page=${mostEntriesListed}`),
      await timed('the list of books beside it', 150, `/company/${id}/arhivska-knjiga`)
    ];

    fillRegistry(db, id);
    const registry = `/company/${id}/delovodnik/year/${registryYear}`;
    const page = `${registry}?show_hidden=1&per_page=25&direction=desc`;
    figures.push(
      await timed('registry book with 100,000 entries', 15, page),
      await timed('its last page', 15, `${page}&page=4000`),
      await timed('its counts', 25, `${registry}/summary?show_hidden=1`),
      await timed('without invoices and receipts', 15, `${registry}?per_page=25&direction=desc`),
      await timed('a search in it', 60, `${page}&search=dopis%2098765`),
      await timed('a piece of it for a print', 300, `${registry}?per_page=${mostRegistryEntries}`)
    );

    fillArchive(db, id, types);
    const start = performance.now();
    const { job_id: job } = await ask<{ job_id: string }>('/company/arhivska-knjiga/sync', {
      id: book.id,
      company_id: id
    });
    let longest = 0;
    for (let status = ''; status !== 'completed';) {
      const asked = performance.now();
      ({ status } = await ask<{ status: string }>(`/job/${job}`));
      longest = Math.max(longest, performance.now() - asked);
      if (status === 'failed') throw new Error('The synchronisation failed');
    }
    const seconds = (performance.now() - start) / 1000;
    return [
      ...figures,
      await timed('a page of 100,000 archived documents', 25, '/archive/library'),
      await timed('the page sorted by type', 30, '/archive/library?sort=type&direction=desc'),
      await timed('a search in them', 60, '/archive/library?search=nalog%2099'),
      {
        name: 'synchronising 100,000 documents',
        value: `${seconds.toFixed(1)} s`,
        limit: 'at most 10 s',
        ok: seconds <= 10
      },
      {
        name: 'longest wait of others meanwhile',
        value: `${longest.toFixed(0)} ms`,
        limit: 'at most 200 ms',
        ok: longest <= 200
      }
    ];
  } finally {
    await stop();
  }
}

const numbers =
  'WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < :count)';

function fillBook(db: Database, bookId: string) {
  db.run(
    `${numbers} INSERT INTO archive_entries (id, book_id, redni_broj, datum_upisa, godina_nastanka, sadrzaj,
       sadrzaj_id, klasifikaciona_oznaka, rok_cuvanja, rok_cuvanja_tip, rok_cuvanja_uslov, broj_saglasnosti,
       kolicina, kolicina_jedinica, elektronski, extension, velicina, adresa, lokacija, skladiste, napomena,
       search_text)
     SELECT 'bench-' || n, :bookId, n, '2023-01-10', ${year}, 'Putni nalozi ' || n, '', 'IV-1', 60, 'YEARS', '',
       '', 3, 'fascikla', 0, '', 0, 'Savski nasip 7', 'Podrum', 'Orman 2', '', 'putni nalozi ' || n
     FROM numbers`,
    { count: entryCount, bookId }
  );
  db.run('UPDATE archive_books SET last_number = :entryCount WHERE id = :bookId', { entryCount, bookId });
}

/** Nine of ten are invoices of the exchange. */
function fillRegistry(db: Database, companyId: string) {
  db.run(
    `${numbers} INSERT INTO registry_entries (id, company_id, year, redni_broj, datum_prijema, sadrzaj,
       posiljalac_naziv, primalac_naziv, rok_izvrsenja, is_sef_fiscal, search_text)
     SELECT 'bench-' || n, :companyId, ${registryYear}, n, '${registryYear}-05-10', 'Dopis ' || n, 'Šumadija Transport d.o.o.',
       'Sava Oprema d.o.o.', iif(n % 100 = 0, '${registryYear}-06-10', ''), n % 10 > 0,
       'dopis ' || n || ' ' || n || '/${registryYear} sumadija transport d.o.o. sava oprema d.o.o.'
     FROM numbers`,
    { count: registryCount, companyId }
  );
}

export function fillArchive(db: Database, companyId: string, types: { id: string }[]) {
  const { node_id: nodeId } = db.one<{ node_id: number }>('SELECT node_id FROM archive_documents LIMIT 1')!;
  db.run(
    `${numbers} INSERT INTO archive_documents (id, company_id, node_id, name, search_name, original_name, type_id, date,
       duration, status, created_at)
     SELECT 'bench-' || n, :companyId, :nodeId, 'Nalog ' || n, 'nalog ' || n, 'nalog-' || n || '.pdf',
       json_extract(:types, '$[' || CAST(n % :typeCount AS INTEGER) || ']'), '${year}-05-10', 60, 'archived', '${year}-05-10T10:00:00Z'
     FROM numbers`,
    {
      count: documentCount,
      companyId,
      nodeId,
      types: JSON.stringify(types.map(({ id }) => id)),
      typeCount: types.length
    }
  );
}
