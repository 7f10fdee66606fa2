import { despatchDeeds, waitsForCompany, waitsForDecision, type DespatchDeed } from '#domain/despatch.ts';
import type { Database } from '../core/database.ts';
import { listedColumns, type AdviceRow } from './store.ts';

/** All advice of a company that stands alike: what the domain says of one of them holds for all. */
type Standing = Pick<AdviceRow, 'doc_kind' | 'direction' | 'status'> & {
  /** 1 while the transport hasn't started, or there is no advice on the other side. */
  unstarted: number;
  unanswered: number;
  count: number;
};

const readStandings = (db: Database, companyId: string) =>
  db.all<Standing>(
    `SELECT doc_kind, direction, status, (transport_start_date IS NULL) AS unstarted,
       (answer_id IS NULL) AS unanswered, COUNT(*) AS count
     FROM despatch_advices WHERE company_id = :companyId GROUP BY 1, 2, 3, 4, 5`,
    { companyId }
  );

export function countLists(db: Database, companyId: string) {
  const standings = readStandings(db, companyId);
  return (['DESPATCH', 'RECEIPT'] as const).flatMap((kind) =>
    (['OUT', 'IN'] as const).map((direction) => ({
      doc_kind: kind,
      direction,
      count: standings
        .filter((standing) => standing.doc_kind === kind && standing.direction === direction)
        .reduce((sum, { count }) => sum + count, 0)
    }))
  );
}

const factsOf = ({ unstarted, unanswered, ...standing }: Standing) => ({
  ...standing,
  transport_start_date: unstarted ? null : 'started',
  receipt_id: unanswered ? null : 'answered'
});

/** Finds all for which the list names a step of the company's own. The words are those of the table, none is a user's. */
export function waitingSql(db: Database, companyId: string) {
  const waits = (facts: ReturnType<typeof factsOf>) =>
    facts.status === 'Draft' || waitsForCompany(facts) || waitsForDecision(facts);
  const waiting = readStandings(db, companyId)
    .filter((standing) => waits(factsOf(standing)))
    .map(
      ({ doc_kind: kind, direction, status, unstarted, unanswered }) =>
        `(doc_kind = '${kind}' AND direction = '${direction}' AND status = '${status}'
          AND (transport_start_date IS NULL) = ${unstarted} AND (answer_id IS NULL) = ${unanswered})`
    );
  return `(${waiting.join(' OR ') || '0'})`;
}

/** What the company itself has to do next: the newest of each kind, and how all of it stands. */
export function findWaitingAdvices(db: Database, companyId: string, shown: number) {
  const waiting = readStandings(db, companyId).filter((standing) => waitsForCompany(factsOf(standing)));
  const items = waiting.flatMap((standing) =>
    db
      .all<AdviceRow>(
        `SELECT ${listedColumns} FROM despatch_advices
         WHERE company_id = :companyId AND doc_kind = :kind AND direction = :direction AND status = :status
           AND (transport_start_date IS NULL) = :unstarted AND (answer_id IS NULL) = :unanswered
         ORDER BY issue_date DESC, id DESC LIMIT :shown`,
        {
          companyId,
          kind: standing.doc_kind,
          direction: standing.direction,
          status: standing.status,
          unstarted: standing.unstarted,
          unanswered: standing.unanswered,
          shown
        }
      )
      .map((row) => ({ row, deed: despatchDeeds(factsOf(standing))[0]! as NextDeed }))
  );
  return { standings: waiting, items };
}

/** The steps that move a document on; nobody has to reject or cancel. */
export type NextDeed = Exclude<DespatchDeed, 'reject' | 'storno'>;
