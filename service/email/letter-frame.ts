import { fillTemplate, splitQuote } from '#domain/email-frames.ts';
import { linesOf } from '#domain/mail-text.ts';
import type { Database } from '../core/database.ts';
import type { Service } from '../core/service.ts';
import { readDraftBody, type DraftRow } from './drafts.ts';

/**
 * The letter as it leaves: the writer's words with his signature, in the company's frame. The company's logo travels
 * inside the message, so that nobody's program must ask for it.
 */
export async function frameLetter({ db }: Service, companyId: string, draft: DraftRow) {
  const signature = draft.signature_id ? read(db, 'email_signatures', 'content', draft.signature_id) : '';
  const template = draft.template_id ? read(db, 'email_templates', 'template_html', draft.template_id) : '';
  const { own, quote } = splitQuote(readDraftBody(db, draft));
  const body = [own, signature].filter(Boolean).join('\n<br><br>\n') + quote;
  // For programs that show no HTML.
  const text = [own, signature, quote]
    .map((part) => linesOf(part).replace(/^\n+/, '').trimEnd())
    .filter(Boolean)
    .join('\n\n');
  if (!template) return { html: `<div>${body}</div>`, text };

  const logo = db.one<{ hash: string }>('SELECT hash FROM company_logos WHERE company_id = :companyId', {
    companyId
  })?.hash;
  return {
    html: fillTemplate(template, { logo: logo ? 'cid:logo' : '', body }),
    text,
    logo: template.includes('{{LOGO_URL}}') ? logo : undefined
  };
}

const read = (db: Database, table: string, column: string, id: string) =>
  db.one<{ html: string }>(`SELECT ${column} AS html FROM ${table} WHERE id = :id`, { id })?.html ?? '';
