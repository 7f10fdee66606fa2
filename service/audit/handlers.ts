import { listSecurityEvents, type SecurityEvent } from '#contract/audit.ts';
import { Conditions } from '../core/conditions.ts';
import { handle } from '../core/handle.ts';
import './log.ts';
import { actorSql, readPage } from './pages.ts';

type Row = Omit<SecurityEvent, 'details'> & { company_id: string; details: string };

handle(listSecurityEvents, ({ db, company, query }) => {
  const { action, user_id: userId, search } = query;
  const wanted = new Conditions()
    .add('company_id = ?', company.id)
    .add('user_id = ?', userId)
    .add('action = ?', action)
    .addText(search, ['subject', actorSql, 'details', 'ip']);
  const page = readPage<Row>(db, 'security_events', wanted, query);
  return {
    ...page,
    data: page.data.map(({ company_id: _company, details, ...event }) => ({
      ...event,
      details: JSON.parse(details) as SecurityEvent['details']
    }))
  };
});
