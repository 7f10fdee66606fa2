import { v7 as newId } from 'uuid';
import {
  addDespatchTemplate,
  deleteDespatchTemplate,
  getDespatchTemplate,
  listDespatchTemplates,
  type DespatchTemplate,
  type ListedTemplate
} from '#contract/despatch-advices.ts';
import { companyOf, handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';

companyOf(
  'despatchTemplateId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM despatch_templates WHERE id = :id', { id })
      ?.company_id
);

handle(listDespatchTemplates, ({ db, company }) =>
  db.all<ListedTemplate>(
    'SELECT id, name FROM despatch_templates WHERE company_id = :companyId ORDER BY name, id',
    { companyId: company.id }
  )
);

handle(getDespatchTemplate, ({ db, company, params }) => {
  const template = db.one<DespatchTemplate>(
    'SELECT id, name, data FROM despatch_templates WHERE id = :id AND company_id = :companyId',
    { id: params.despatchTemplateId, companyId: company.id }
  );
  if (!template) throw notFound('This template');
  return template;
});

handle(addDespatchTemplate, ({ db, company, body, now }) => {
  const template = { id: newId(), name: body.name.trim(), data: body.data };
  db.insert('despatch_templates', { ...template, company_id: company.id, created_at: now });
  return template;
});

handle(deleteDespatchTemplate, ({ db, params }) => {
  db.run('DELETE FROM despatch_templates WHERE id = :id', { id: params.despatchTemplateId });
});
