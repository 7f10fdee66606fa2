import { parseDate } from '@internationalized/date';
import {
  getAiUsage,
  getApiUsageOfAll,
  getOcrUsage,
  mostListed,
  type AiUsage,
  type ApiUsage,
  type OcrUsage
} from '#contract/admin-usage.ts';
import { askDrive } from '#contract/drive-search.ts';
import { collect } from '../../core/counting.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { watchAnswers } from '../../core/visits.ts';
import { addToMonths, monthOf } from './months.ts';
import './tables.ts';

type AiCall = { at: string; companyId: string; userId?: string };

const noteAiCall = collect<AiCall>({
  merge: (_, next) => next,
  write: (db, _key, call) =>
    db.run(
      `INSERT INTO ai_calls (at, company_id, user_id)
       SELECT :at, id, (SELECT id FROM users WHERE id = :userId) FROM companies WHERE id = :companyId`,
      call
    )
});

watchAnswers((db, { endpoint, requestId, at, companyId, userId }, { status }) => {
  if (endpoint !== askDrive || status >= 400 || !companyId) return;
  noteAiCall(db, requestId, { at, companyId, userId });
  addToMonths(db, companyId, { ai_calls: 1 });
});

/** From the first month in which anybody used it to the present one, the newest first. */
function monthsWith(db: Database, figure: 'ai_calls' | 'ocr_pages', now: string) {
  const { first } = db.one<{ first: string | null }>(
    `SELECT min(month) AS first FROM company_months WHERE ${figure} > 0`
  )!;
  const months = [monthOf(now)];
  while (first && months.at(-1)! > first)
    months.push(
      parseDate(`${months.at(-1)!}-01`)
        .subtract({ months: 1 })
        .toString()
        .slice(0, 7)
    );
  return months;
}

handle(getAiUsage, ({ db, now, query: { month = monthOf(now) } }) => ({
  month,
  months: monthsWith(db, 'ai_calls', now),
  ...db.one<Pick<AiUsage, 'calls'>>(
    'SELECT coalesce(sum(ai_calls), 0) AS calls FROM company_months WHERE month = :month',
    { month }
  )!,
  data: db.all<AiUsage['data'][number]>(
    `SELECT company_id, name AS company_name, ai_calls AS calls
     FROM company_months JOIN companies ON companies.id = company_id AND ended_at IS NULL
     WHERE month = :month AND ai_calls > 0 ORDER BY calls DESC, name LIMIT ${mostListed}`,
    { month }
  )
}));

handle(getOcrUsage, ({ db, now, query: { month = monthOf(now) } }) => ({
  month,
  months: monthsWith(db, 'ocr_pages', now),
  ...db.one<Pick<OcrUsage, 'pages' | 'documents' | 'company_count'>>(
    `SELECT coalesce(sum(ocr_pages), 0) AS pages, coalesce(sum(ocr_documents), 0) AS documents,
       count(*) AS company_count
     FROM company_months WHERE month = :month AND ocr_pages > 0`,
    { month }
  )!,
  waiting: countWaiting(db),
  data: db.all<OcrUsage['data'][number]>(
    `SELECT company_id, name AS company_name, ocr_pages AS pages, ocr_documents AS documents
     FROM company_months JOIN companies ON companies.id = company_id AND ended_at IS NULL
     WHERE month = :month AND ocr_pages > 0 ORDER BY pages DESC, name LIMIT ${mostListed}`,
    { month }
  )
}));

const countWaiting = (db: Database) =>
  db.one<{ waiting: number }>("SELECT count(*) AS waiting FROM drive_texts WHERE status = 'processing'")!
    .waiting;

handle(getApiUsageOfAll, ({ db, now, query: { days = 30 } }) => ({
  data: db.all<ApiUsage['data'][number]>(
    `SELECT company_id, name AS company_name, sum(calls) AS calls, sum(errors) AS errors, max(day) AS last_day
     FROM api_key_calls JOIN companies ON companies.id = company_id AND ended_at IS NULL
     WHERE day >= :since GROUP BY company_id ORDER BY sum(calls) DESC, name LIMIT ${mostListed}`,
    {
      since: parseDate(dayOf(now))
        .subtract({ days: days - 1 })
        .toString()
    }
  )
}));
