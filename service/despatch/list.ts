import type { listDespatchAdvices } from '#contract/despatch-advices.ts';
import type { Query } from '#contract/endpoint.ts';
import type { DespatchDocKind } from '#domain/despatch.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { toListed } from './records.ts';
import { waitingSql } from './standings.ts';
import { listedColumns, type AdviceRow } from './store.ts';

const shown = 2000;

/** The newest of a direction, the oldest of them first, and how many there are. */
export function listAdvices(
  db: Database,
  companyId: string,
  kind: DespatchDocKind,
  direction: string | string[] | undefined,
  {
    status = '',
    partner = '',
    partner_name: partnerName = '',
    search = '',
    from_date: from = '',
    to_date: to = '9999',
    waiting: onlyWaiting = false
  }: Query<typeof listDespatchAdvices>
) {
  const found = `company_id = :companyId AND doc_kind = :kind AND direction = :direction
    AND issue_date BETWEEN :from AND :to
    AND (:status = '' OR ',' || :status || ',' LIKE '%,' || status || ',%')
    AND (:partner = '' OR partner_pib = :partner) AND (:partnerName = '' OR partner_name = :partnerName)
    AND (:search = '' OR instr(search_text, :search) > 0)`;
  const waits = waitingSql(db, companyId);
  const wanted = {
    companyId,
    kind,
    direction: direction === 'IN' ? 'IN' : 'OUT',
    from,
    to,
    status,
    partner,
    partnerName,
    search: foldText(search)
  };
  const counts = db.one<{ total: number; waiting: number }>(
    `SELECT COUNT(*) AS total, COUNT(*) FILTER (WHERE ${waits}) AS waiting FROM despatch_advices WHERE ${found}`,
    wanted
  )!;
  const rows = db.all<AdviceRow & { comment_count: number }>(
    `SELECT ${listedColumns},
       (SELECT count(*) FROM despatch_events WHERE advice_id = despatch_advices.id AND reason <> '')
         AS comment_count
     FROM despatch_advices WHERE ${found} ${onlyWaiting ? `AND ${waits}` : ''}
     ORDER BY issue_date DESC, id DESC LIMIT :shown`,
    { ...wanted, shown }
  );
  const data = rows.reverse().map((row) => ({ ...toListed(row), comment_count: row.comment_count }));
  return { data, ...counts };
}
