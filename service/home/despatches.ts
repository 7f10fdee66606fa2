import type { ActionGroup, ChangeItem } from '#contract/home.ts';
import type { Database } from '../core/database.ts';
import { findWaitingAdvices } from '../despatch/standings.ts';
import type { AdviceRow } from '../despatch/store.ts';
import { othersThan, sumOf } from './waiting.ts';

/** Of each deed, as with the invoices. */
const shownOfDeed = 5;

export function findWaitingDespatches(db: Database, companyId: string): ActionGroup {
  const { standings, items } = findWaitingAdvices(db, companyId, shownOfDeed);
  items.sort((a, b) => b.row.issue_date.localeCompare(a.row.issue_date));
  return {
    key: 'otpremnice',
    label: 'Otpremnice i prijemnice',
    count: sumOf(standings, 'count'),
    others: othersThan(
      items.map(({ row }) => listOf(row)),
      standings,
      listOf
    ),
    items: items.map(({ row, deed }) => ({
      id: row.id,
      document_id: row.id,
      api_document_id: String(row.api_document_id),
      kind: row.doc_kind,
      preview_type:
        row.doc_kind === 'RECEIPT'
          ? 'receipt_advice'
          : row.direction === 'OUT'
            ? 'despatch_advice_out'
            : 'despatch_advice',
      number: row.number,
      partner_name: row.partner_name,
      next_action: deed,
      date: row.issue_date,
      amount: null,
      currency: ''
    }))
  };
}

const listOf = ({ doc_kind: kind, direction }: Pick<AdviceRow, 'doc_kind' | 'direction'>) =>
  `${kind === 'RECEIPT' ? 'receipt' : 'despatch'}_${direction === 'OUT' ? 'out' : 'in'}` as const;

/** The last step of each dispatch and receipt advice that has moved since then, newest first. */
export const findDespatchChanges = (db: Database, companyId: string, since: string, limit: number) =>
  db.all<ChangeItem>(
    `SELECT despatch_advices.id, doc_kind AS kind, number, partner_name, new_status AS status,
       event_at AS changed_at, user_name
     FROM despatch_events AS step JOIN despatch_advices ON despatch_advices.id = advice_id
     WHERE company_id = :companyId AND event_at >= :since
       AND step.id = (SELECT MAX(id) FROM despatch_events WHERE advice_id = despatch_advices.id)
     ORDER BY event_at DESC, step.id DESC LIMIT :limit`,
    { companyId, since, limit }
  );
