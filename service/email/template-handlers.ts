import { v7 as newId } from 'uuid';
import {
  createEmailSignature,
  createEmailTemplate,
  deleteEmailSignature,
  deleteEmailTemplate,
  listEmailSignatures,
  listEmailTemplates,
  updateEmailSignature,
  updateEmailTemplate,
  type EmailSignature,
  type EmailTemplate
} from '#contract/email-templates.ts';
import type { Database } from '../core/database.ts';
import { companyOf, handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import './draft-tables.ts';

type Table = 'email_templates' | 'email_signatures';

const companyIn = (table: Table) => (db: Database, id: string) =>
  db.one<{ company_id: string }>(`SELECT company_id FROM ${table} WHERE id = :id`, { id })?.company_id;
companyOf('emailTemplateId', companyIn('email_templates'));
companyOf('emailSignatureId', companyIn('email_signatures'));

type Row<Kind> = Omit<Kind, 'is_default'> & { is_default: number };

function list<Kind extends { is_default: boolean }>(
  db: Database,
  table: Table,
  columns: string,
  companyId: string
) {
  return db
    .all<Row<Kind>>(
      `SELECT ${columns}, name, is_default, id, version FROM ${table} WHERE company_id = :companyId
       ORDER BY is_default DESC, name COLLATE NOCASE`,
      { companyId }
    )
    .map((row) => ({ ...row, is_default: Boolean(row.is_default) }) as unknown as Kind);
}

/** There is one default at most. */
function keepOneDefault(db: Database, table: Table, companyId: string, id: string) {
  db.run(`UPDATE ${table} SET is_default = (id = :id) WHERE company_id = :companyId`, { companyId, id });
}

const listTemplates = (db: Database, companyId: string) =>
  list<EmailTemplate>(
    db,
    'email_templates',
    'company_name, address, phone, website, NULL AS header_html, footer_html, template_html',
    companyId
  );
const listSignatures = (db: Database, companyId: string) =>
  list<EmailSignature>(db, 'email_signatures', 'title, phone, content', companyId);

function found<Kind extends { id: string }>(records: Kind[], id: string) {
  const record = records.find((one) => one.id === id);
  if (!record) throw notFound('This record');
  return record;
}

handle(listEmailTemplates, ({ db, company }) => listTemplates(db, company.id));
handle(listEmailSignatures, ({ db, company }) => listSignatures(db, company.id));

type TemplateForm = Omit<EmailTemplate, 'id' | 'version'>;
const templateOf = ({ header_html: _none, name, ...form }: TemplateForm) => ({
  name: name.trim(),
  is_default: form.is_default,
  company_name: form.company_name,
  address: form.address,
  phone: form.phone,
  website: form.website,
  footer_html: form.footer_html,
  template_html: form.template_html
});
type SignatureForm = Omit<EmailSignature, 'id' | 'version'>;
const signatureOf = ({ name, is_default, title, phone, content }: SignatureForm) => ({
  name: name.trim(),
  is_default,
  title,
  phone,
  content
});

handle(createEmailTemplate, ({ db, company, body }) => {
  const id = newId();
  db.insert('email_templates', { id, company_id: company.id, ...templateOf(body) });
  if (body.is_default) keepOneDefault(db, 'email_templates', company.id, id);
  return found(listTemplates(db, company.id), id);
});

handle(updateEmailTemplate, ({ db, company, params, body }) => {
  const { id, version } = found(listTemplates(db, company.id), params.emailTemplateId);
  db.updateVersion('email_templates', id, body.version ?? version, templateOf(body));
  if (body.is_default) keepOneDefault(db, 'email_templates', company.id, id);
  return found(listTemplates(db, company.id), id);
});

handle(deleteEmailTemplate, ({ db, company, params }) => {
  const { id } = found(listTemplates(db, company.id), params.emailTemplateId);
  db.run('DELETE FROM email_templates WHERE id = :id', { id });
});

handle(createEmailSignature, ({ db, company, body }) => {
  const id = newId();
  db.insert('email_signatures', { id, company_id: company.id, ...signatureOf(body) });
  if (body.is_default) keepOneDefault(db, 'email_signatures', company.id, id);
  return found(listSignatures(db, company.id), id);
});

handle(updateEmailSignature, ({ db, company, params, body }) => {
  const { id, version } = found(listSignatures(db, company.id), params.emailSignatureId);
  db.updateVersion('email_signatures', id, body.version ?? version, signatureOf(body));
  if (body.is_default) keepOneDefault(db, 'email_signatures', company.id, id);
  return found(listSignatures(db, company.id), id);
});

handle(deleteEmailSignature, ({ db, company, params }) => {
  const { id } = found(listSignatures(db, company.id), params.emailSignatureId);
  db.run('DELETE FROM email_signatures WHERE id = :id', { id });
});
