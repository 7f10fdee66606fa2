import { listSecurityEvents, type SecurityEvent } from '#contract/audit.ts';
import { foldText } from '#domain/search-text.ts';
import { Conditions } from '../core/conditions.ts';
import { handle } from '../core/handle.ts';
import './log.ts';
import { readPage, searchSql } from './pages.ts';

type Row = Omit<SecurityEvent, 'details'> & {
  company_id: string;
  search_text: string;
  details: string;
};

handle(listSecurityEvents, ({ db, company, query }) => {
  const { action, user_id: userId } = query;
  const search = foldText(query.search ?? '');
  const wanted = new Conditions({ companyId: company.id, ...(search && { search }) })
    .add('company_id = :companyId')
    .add('user_id = ?', userId)
    .add('action = ?', action)
    .add(searchSql('security_events'), search !== '');
  const page = readPage<Row>(db, 'security_events', wanted, query);
  return {
    ...page,
    data: page.data.map(({ company_id: _company, search_text: _searched, details, ...event }) => ({
      ...event,
      details: JSON.parse(details) as SecurityEvent['details']
    }))
  };
});
