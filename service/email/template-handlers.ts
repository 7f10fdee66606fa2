import { v7 as newId } from 'uuid';
import {
  createEmailSignature,
  createEmailTemplate,
  deleteEmailSignature,
  deleteEmailTemplate,
  getEmailSignature,
  getEmailTemplate,
  listEmailSignatures,
  listEmailTemplates,
  updateEmailSignature,
  updateEmailTemplate,
  type EmailSignature,
  type EmailTemplate
} from '#contract/email-templates.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { companyOf, handle } from '../core/handle.ts';
import { cutLong } from '../core/long-texts.ts';
import { notFound } from '../core/refusal.ts';
import './draft-tables.ts';

type Table = 'email_templates' | 'email_signatures';

const companyIn = (table: Table) => (db: Database, id: string) =>
  db.one<{ company_id: string }>(`SELECT company_id FROM ${table} WHERE id = :id`, { id })?.company_id;
companyOf('emailTemplateId', companyIn('email_templates'));
companyOf('emailSignatureId', companyIn('email_signatures'));

type Row<Kind> = Omit<Kind, 'is_default' | 'is_cut'> & { is_default: number; is_cut?: number };

/** What each of them holds beside its name, and what its list shows of long texts. */
const columnsOf = {
  email_templates: {
    short: 'company_name, address, phone, website, NULL AS header_html',
    long: { footer_html: 'NULL', template_html: "''" }
  },
  email_signatures: { short: 'title, phone', long: { content: "''" } }
};

const toRecord = <Kind>({ is_default: isDefault, is_cut: isCut, ...row }: Row<Kind>) =>
  ({ ...row, is_default: Boolean(isDefault), ...(isCut && { is_cut: true }) }) as Kind;

function list<Kind>(db: Database, table: Table, companyId: string) {
  const { short, long } = columnsOf[table];
  const rows = db.all<Row<Kind>>(
    `SELECT ${short}, ${cutLong(long)}, name, is_default, id, version FROM ${table}
     WHERE company_id = :companyId ORDER BY is_default DESC, ${folded('name')}`,
    { companyId }
  );
  return rows.map((row) => toRecord<Kind>(row));
}

function find<Kind>(db: Database, table: Table, companyId: string, id: string) {
  const { short, long } = columnsOf[table];
  const row = db.one<Row<Kind>>(
    `SELECT ${short}, ${Object.keys(long).join(', ')}, name, is_default, id, version FROM ${table}
     WHERE id = :id AND company_id = :companyId`,
    { id, companyId }
  );
  if (!row) throw notFound('This record');
  return toRecord<Kind>(row);
}

/** There is one default at most. */
function keepOneDefault(db: Database, table: Table, companyId: string, id: string) {
  db.run(`UPDATE ${table} SET is_default = (id = :id) WHERE company_id = :companyId`, { companyId, id });
}

const findTemplate = (db: Database, companyId: string, id: string) =>
  find<EmailTemplate>(db, 'email_templates', companyId, id);
const findSignature = (db: Database, companyId: string, id: string) =>
  find<EmailSignature>(db, 'email_signatures', companyId, id);

handle(listEmailTemplates, ({ db, company }) => list<EmailTemplate>(db, 'email_templates', company.id));
handle(listEmailSignatures, ({ db, company }) => list<EmailSignature>(db, 'email_signatures', company.id));
handle(getEmailTemplate, ({ db, company, params }) => findTemplate(db, company.id, params.emailTemplateId));
handle(getEmailSignature, ({ db, company, params }) =>
  findSignature(db, company.id, params.emailSignatureId)
);

type TemplateForm = Omit<EmailTemplate, 'id' | 'version' | 'is_cut'>;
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
type SignatureForm = Omit<EmailSignature, 'id' | 'version' | 'is_cut'>;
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
  return findTemplate(db, company.id, id);
});

handle(updateEmailTemplate, ({ db, company, params, body }) => {
  const { id, version } = findTemplate(db, company.id, params.emailTemplateId);
  db.updateVersion('email_templates', id, body.version ?? version, templateOf(body));
  if (body.is_default) keepOneDefault(db, 'email_templates', company.id, id);
  return findTemplate(db, company.id, id);
});

handle(deleteEmailTemplate, ({ db, company, params }) => {
  const { id } = findTemplate(db, company.id, params.emailTemplateId);
  db.run('DELETE FROM email_templates WHERE id = :id', { id });
});

handle(createEmailSignature, ({ db, company, body }) => {
  const id = newId();
  db.insert('email_signatures', { id, company_id: company.id, ...signatureOf(body) });
  if (body.is_default) keepOneDefault(db, 'email_signatures', company.id, id);
  return findSignature(db, company.id, id);
});

handle(updateEmailSignature, ({ db, company, params, body }) => {
  const { id, version } = findSignature(db, company.id, params.emailSignatureId);
  db.updateVersion('email_signatures', id, body.version ?? version, signatureOf(body));
  if (body.is_default) keepOneDefault(db, 'email_signatures', company.id, id);
  return findSignature(db, company.id, id);
});

handle(deleteEmailSignature, ({ db, company, params }) => {
  const { id } = findSignature(db, company.id, params.emailSignatureId);
  db.run('DELETE FROM email_signatures WHERE id = :id', { id });
});
