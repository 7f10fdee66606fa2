import { v7 as newId } from 'uuid';
import type { Database } from '../core/database.ts';
import type { PortfolioRow } from './store.ts';

export function noteLinkEvent(
  db: Database,
  { id: portfolioId, company_id: companyId }: Pick<PortfolioRow, 'id' | 'company_id'>,
  nodeId: number,
  event: { at: string; entityId?: string; action: string; userId?: string | null; note?: string }
) {
  const name = event.entityId
    ? db.one<{ display_name: string }>('SELECT display_name FROM portfolio_entities WHERE id = :id', {
        id: event.entityId
      })?.display_name
    : '';
  db.insert('portfolio_link_events', {
    id: newId(),
    company_id: companyId,
    portfolio_id: portfolioId,
    node_id: nodeId,
    at: event.at,
    entity_name: name ?? '',
    action: event.action,
    user_id: event.userId,
    note: event.note ?? ''
  });
}

/** Where a document stands in the register; one that is no paper and belongs to no place isn't in it. */
export function settleState(db: Database, portfolioId: string, nodeId: number) {
  db.run(
    `UPDATE portfolio_documents SET state = CASE
       WHEN reading = 'failed' THEN 'failed'
       WHEN NOT EXISTS (SELECT 1 FROM portfolio_links l WHERE l.portfolio_id = :portfolioId AND l.node_id = :nodeId
         AND l.state <> 'rejected') THEN iif(category = '', '', 'needs_review')
       WHEN EXISTS (SELECT 1 FROM portfolio_links l WHERE l.portfolio_id = :portfolioId AND l.node_id = :nodeId
         AND l.state = 'proposed') THEN 'needs_review'
       ELSE 'linked' END
     WHERE portfolio_id = :portfolioId AND node_id = :nodeId`,
    { portfolioId, nodeId }
  );
}
