import { createHash } from 'node:crypto';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { listDataExports, startDataExport } from '#contract/data-export.ts';
import { fileReferences } from '../core/files.ts';
import { useService } from '../core/service.double.ts';
import { listDocuments, leftOutFiles } from './documents.ts';
import { tableNames, writeTable } from './records.ts';

const { person, address, soon, db, companyId } = useService();

test('each kind of stored file is exported, or named among what is left out', () => {
  const id = companyId('Sava');
  // The samples have neither.
  db().run("UPDATE fiscal_receipts SET picture_hash = 'photo' WHERE company_id = :id", { id });
  db().insert('company_logos', { company_id: id, hash: 'logo', printed: '' });
  const exported = [id, companyId('Triglav')].flatMap((id) => [...listDocuments(db(), { id, region: 'rs' })]);
  const hashes = JSON.stringify(exported.flatMap((file) => ('hash' in file ? file.hash : [])));
  const forgotten = fileReferences.filter(
    ({ table, column }) =>
      !(table in leftOutFiles) &&
      !db().one(`SELECT 1 FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(:hashes))`, {
        hashes
      })
  );
  // They name no files.
  db().run("UPDATE fiscal_receipts SET picture_hash = NULL WHERE picture_hash = 'photo'");
  db().run('DELETE FROM company_logos');
  expect(forgotten).toEqual([]);
});

test('the company’s data in one file, with a list that proves it whole, without secrets or other companies', async () => {
  const { call, companyId, headers } = await person('milica.saric', 'Sava');
  // Drawing hundreds of invoices would prove no more.
  db().run(
    `DELETE FROM invoices WHERE company_id = :companyId AND id NOT IN
       (SELECT id FROM invoices WHERE company_id = :companyId AND sales_type = 'sales' ORDER BY id LIMIT 3)`,
    { companyId }
  );
  // Two names that are one where a colon isn't allowed.
  db().run("UPDATE drive_nodes SET name = 'Plan: maj' WHERE name = 'Cenovnik 2026.xlsx'");
  db().run("UPDATE drive_nodes SET name = 'Plan- maj' WHERE name = 'Uputstvo za prijem robe.txt'");
  const started = await call(startDataExport);
  expect(started).toMatchObject({ status: 'pending', result: null, downloadable: false });
  expect(await call(startDataExport)).toMatchObject({ code: 'EXPORT_RUNNING' });
  await soon(async () =>
    expect(await call(listDataExports)).toMatchObject([{ status: 'completed', downloadable: true }])
  );

  const path = `/v1/company/${companyId}/exports/${started.id}/download`;
  const answer = await fetch(address() + path, { headers });
  expect(answer.headers.get('content-disposition')).toContain('.zip');
  const files = unzipSync(new Uint8Array(await answer.arrayBuffer()));
  const text = (name: string) => new TextDecoder().decode(files[name]);

  const listed = text('contents.csv').trim().split('\r\n').slice(1);
  expect(listed).toHaveLength(Object.keys(files).length - 1);
  for (const line of listed) {
    const [, name = '', sha256] = /^"?(.*?)"?,\d+,(\w+)$/.exec(line) ?? [];
    expect(createHash('sha256').update(files[name]!).digest('hex'), name).toBe(sha256);
  }
  expect(text('tables/partners.csv')).toContain('firm_name');
  const { count } = db().one<{ count: number }>(
    'SELECT COUNT(*) AS count FROM invoices WHERE company_id = :companyId',
    { companyId }
  )!;
  expect(text('tables/invoices.csv').match(/^01[0-9a-f-]{34},/gm)).toHaveLength(count);
  const { lines } = db().one<{ lines: number }>(
    `SELECT SUM(json_array_length(request_data, '$.items')) AS lines FROM invoice_contents JOIN invoices ON id = invoice_id
     WHERE company_id = :companyId`,
    { companyId }
  )!;
  expect(text('tables/invoice-lines.csv').trim().split('\r\n').slice(1)).toHaveLength(lines);
  expect(Object.keys(files).filter((name) => /^invoices\/.+\.pdf$/.test(name))).not.toEqual([]);
  const all = Object.keys(files).map(text).join('\n');
  expect(all).not.toContain('$argon2');

  const nikola = await person('nikola.djukic', 'Sava');
  expect(await nikola.call(listDataExports)).toMatchObject({ code: 'FORBIDDEN' });
  const stranger = await person('milica.saric', 'Triglav');
  const elsewhere = path.replace(companyId, stranger.companyId);
  expect((await fetch(address() + elsewhere, { headers: stranger.headers })).status).toBe(404);
});

test('the ids by which records name people lead to their names, also when they have left', () => {
  const { id } = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'nikola.djukic'")!;
  db().run('DELETE FROM members WHERE user_id = :id', { id });
  const write = (name: string) => [...writeTable(db(), companyId('Sava'), name)].join('');
  expect(write('archive-comments')).toContain(id);
  expect(write('people')).toContain(`${id},,,Nikola,Đukić`);
});

test('a column that a table gets later is not exported by itself', () => {
  const tables = db().all<{ name: string }>(
    "SELECT name FROM pragma_table_list WHERE type = 'table' AND name NOT LIKE 'sqlite_%'"
  );
  for (const { name } of tables)
    db().run(`ALTER TABLE ${name} ADD COLUMN token TEXT DEFAULT 'not for export'`);
  const exported = tableNames.map((name) => [...writeTable(db(), companyId('Sava'), name)].join(''));
  expect(exported.join()).not.toContain('not for export');
});
