import { listSecurityEvents, type SecurityEvent } from '#contract/audit.ts';
import { handle } from '../core/handle.ts';
import './log.ts';
import { likeText, readPage, searchIn } from './pages.ts';

type Row = Omit<SecurityEvent, 'details'> & { company_id: string; details: string };

handle(listSecurityEvents, ({ db, company, query }) => {
  const { action, user_id: userId, search } = query;
  const conditions = [
    'company_id = :companyId',
    ...(userId ? ['user_id = :userId'] : []),
    ...(action ? ['action = :action'] : []),
    ...(search?.trim() ? [searchIn('subject', 'username', 'details', 'ip')] : [])
  ];
  const values = {
    companyId: company.id,
    ...(userId && { userId }),
    ...(action && { action }),
    ...(search?.trim() && { search: likeText(search) })
  };
  const page = readPage<Row>(db, { table: 'security_events', conditions, values }, query);
  return {
    ...page,
    data: page.data.map(({ company_id: _company, details, ...event }) => ({
      ...event,
      details: JSON.parse(details) as SecurityEvent['details']
    }))
  };
});
