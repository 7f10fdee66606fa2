import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { endCompany } from './ending.ts';
import { useService } from './service.double.ts';

const { db, service, person, companyId, stranger, jobsDone, soon } = useService();

test('a company that is deleted is out of sight at once, and leaves nothing but its name', async () => {
  const owner = await person('milica.saric', 'Sava');
  const id = companyId('Sava');
  const { pib } = db().one<{ pib: string }>('SELECT pib FROM companies WHERE id = :id', { id })!;
  const tables = db().all<{ name: string }>(
    `SELECT tables.name FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
     WHERE tables.type = 'table' AND columns.name = 'company_id'`
  );
  const count = (of: string) =>
    Object.fromEntries(
      tables.flatMap(({ name }) => {
        const sql = `SELECT COUNT(*) AS rows FROM ${name} WHERE company_id = :of`;
        const { rows } = db().one<{ rows: number }>(sql, { of })!;
        return rows > 0 ? [[name, rows]] : [];
      })
    );
  const files = () =>
    readdirSync(join(service().dataFolder, 'files'), { recursive: true, withFileTypes: true }).filter(
      (entry) => entry.isFile()
    ).length;
  await jobsDone();
  const before = { own: count(id), others: count(companyId('Vršac')), files: files() };
  expect(Object.keys(before.own).length).toBeGreaterThan(30);
  const { public_id: link } = db().one<{ public_id: string }>(
    'SELECT public_id FROM share_links WHERE company_id = :id AND withdrawn_at IS NULL AND password_hash IS NULL',
    { id }
  )!;
  const openLink = async () => (await stranger('GET', `/share/public/${link}`)).status;
  expect(await openLink()).toBe(200);

  db().transaction(() => endCompany(db(), id, new Date().toISOString()));
  expect((await owner.send('GET', `/company/${id}/data`)).status).toBe(403);
  expect(await openLink()).toBeGreaterThan(400);
  // Its number is free for whoever goes on with the firm.
  expect(db().one('SELECT 1 FROM companies WHERE pib = :pib', { pib })).toBeUndefined();

  await jobsDone();
  expect(count(id)).toEqual({ drive_companies: 1 });
  // Others keep all that is theirs; what they had was a folder of the deleted one.
  const { drive_folder_shares: _shared, ...others } = before.others;
  expect(count(companyId('Vršac'))).toEqual(others);
  expect(db().all('PRAGMA foreign_key_check')).toEqual([]);
  await soon(() => expect(files()).toBeLessThan(before.files / 2));
});
