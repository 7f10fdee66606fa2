import { setImmediate as nextTurn } from 'node:timers/promises';
import { defineStep, type Database } from './database.ts';
import { emit } from './events.ts';
import { watchDeletedFiles } from './files.ts';
import { defineJob, growingPauses, startJob } from './jobs.ts';
import type { Service } from './service.ts';

declare module './events.ts' {
  interface EventMap {
    /** A company is deleted. What others see of it goes within this change, its own records go by a job. */
    'company.ended': { companyId: string };
  }
}

defineStep('2027-01-01 access: companies end', 'ALTER TABLE companies ADD COLUMN ended_at TEXT');

const job = 'COMPANY_EMPTYING';
/** Others get their answers in between. */
const sliceMilliseconds = 10;

/**
 * Deletes a company with all that it has. Nobody enters it from now on, and nobody finds it. Its name stays, since other
 * companies keep what they have received from it.
 */
export function endCompany(db: Database, companyId: string, now: string) {
  emit(db, 'company.ended', { companyId });
  for (const table of ['members', 'support_grants', 'api_keys'])
    db.run(`DELETE FROM ${table} WHERE company_id = :companyId`, { companyId });
  db.run('DELETE FROM accountant_clients WHERE :companyId IN (accountant_id, client_id)', { companyId });
  db.run("DELETE FROM jobs WHERE company_id = :companyId AND status = 'queued'", { companyId });
  db.run("UPDATE jobs SET status = 'cancelling' WHERE company_id = :companyId AND status = 'running'", {
    companyId
  });
  db.update('companies', companyId, {
    ended_at: now,
    // What is sent to this number no longer arrives here, and it is free for whoever registers it anew.
    pib: '',
    mb: '',
    address: '',
    city: '',
    zip: '',
    phone: '',
    email: '',
    owner_name: '',
    owner_last_name: ''
  });
  startJob(db, job, {}, { companyId }, { line: companyId });
}

type Emptying = (db: Database, companyId: string) => number;
const emptyings: Emptying[] = [];
/** Rows that name a company and outlive it, by their table. */
const kept = new Map([['audit_log', '(at >= (SELECT ended_at FROM companies WHERE id = :companyId))']]);

/**
 * The rows of a company go by themselves where their table has a column "company_id". For others, and for what hangs on
 * one such row in great numbers, a feature deletes some at each call, and answers how many.
 */
export function emptyBy(emptying: Emptying) {
  emptyings.push(emptying);
}

/** For what must never be given to another company, such as a number. */
export function keepOfEnded(table: string) {
  kept.set(table, 'true');
}

defineJob<{ companyId: string }>(
  job,
  async ({ service }, { companyId }) => {
    // Some can't go before those that refer to them, so there are several rounds.
    for (let gone = 1; gone > 0 && !service.closed;) {
      gone = 0;
      let obstacle: unknown;
      for (const deleteSome of [...emptyings, ...listTables(service.db)]) {
        try {
          gone += await deleteAll(service, companyId, deleteSome);
        } catch (error) {
          obstacle = error;
        }
      }
      if (gone === 0 && obstacle) throw obstacle;
    }
  },
  { canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.tidying' }
);

async function deleteAll(service: Service, companyId: string, deleteSome: Emptying) {
  const { db } = service;
  const tellOfFiles = watchDeletedFiles(db);
  let all = 0;
  for (let gone = 1; gone > 0 && !service.closed; all += gone) {
    gone = db.transaction(() => {
      const end = performance.now() + sliceMilliseconds;
      let count = 0;
      for (let some = 1; some > 0 && performance.now() < end; count += some) some = deleteSome(db, companyId);
      tellOfFiles();
      return count;
    });
    await nextTurn();
  }
  return all;
}

/** One row at a time, since much may hang on it. */
function listTables(db: Database): Emptying[] {
  const tables = db.all<{ name: string; sql: string }>(
    `SELECT tables.name, sql FROM sqlite_master AS tables JOIN pragma_table_info(tables.name) AS columns
     WHERE tables.type = 'table' AND columns.name = 'company_id'`
  );
  return tables.map(({ name, sql }) => {
    const key = /WITHOUT ROWID/i.test(sql)
      ? db
          .all<{ name: string }>('SELECT name FROM pragma_table_info(:name) WHERE pk > 0', { name })
          .map((column) => column.name)
      : ['rowid'];
    const isKey = key.map((column) => `${column} = :${column}`).join(' AND ');
    let found: Record<string, string | number>[] = [];
    return (_db, companyId) => {
      if (found.length === 0) {
        found = db.all(
          `SELECT ${key.map((column) => `${column} AS ${column}`).join()} FROM ${name}
           WHERE company_id = :companyId AND NOT ${kept.get(name) ?? 'false'} LIMIT 20000`,
          { companyId }
        );
      }
      const row = found.pop();
      if (row) db.run(`DELETE FROM ${name} WHERE ${isKey}`, row);
      return row ? 1 : 0;
    };
  });
}
