/*
 * Serves the requests that list, save, apply and discard a company's checklists. A checklist is a
 * set of rows sharing one book, each row a numbered version that is draft, active or retired.
 * Saving edits the open draft or starts the next version, and applying makes that draft active in
 * place of the one before. Reads by id go through find, which also matches the company, so another
 * company's id is answered as not found.
 */
import { v7 as newId } from 'uuid';
import {
  applyRulebook,
  discardRulebook,
  listRulebooks,
  saveRulebookDraft,
  type PortfolioRequirement,
  type Rulebook
} from '#contract/assurance-rulebooks.ts';
import { folded } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { checkLater } from './checking.ts';
import { listPortfolioRows } from './store.ts';

type Row = Omit<Rulebook, 'key' | 'version' | 'rules'> & {
  company_id: string;
  book: string;
  number: number;
  requirements: string;
};

const show = ({ book, number, requirements, company_id: _company, ...row }: Row): Rulebook => ({
  ...row,
  key: book,
  version: number,
  rules: { requirements: JSON.parse(requirements) as PortfolioRequirement[] }
});

const find = (db: Database, companyId: string, id: string) => {
  const row = db.one<Row>('SELECT * FROM rulebooks WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });
  if (!row) throw notFound('This checklist');
  return row;
};

handle(listRulebooks, ({ db, company }) => ({
  items: db
    .all<Row>(
      `SELECT * FROM rulebooks WHERE company_id = :id ORDER BY ${folded('name')}, book, number DESC`,
      {
        id: company.id
      }
    )
    .map(show)
}));

function refuseIncomplete(requirements: PortfolioRequirement[]) {
  for (const { label, deadline_obligation_type: obligation, expiry_warning_days: days } of requirements) {
    if (!label.trim()) throw new Refusal(422, 'LABEL_REQUIRED', 'A requirement needs a name');
    // Null and 0 days are both refused once an obligation is set, while 1 passes. Without an
    // obligation the days are not looked at.
    if (obligation && !(days && days >= 1))
      throw new Refusal(422, 'WARNING_REQUIRED', `"${label}" needs the days of its notice`);
  }
}

handle(saveRulebookDraft, ({ db, company, body, now }) => {
  refuseIncomplete(body.requirements);
  const name = body.name.trim();
  if (!name) throw new Refusal(422, 'NAME_REQUIRED', 'A checklist needs a name');
  const versions = body.key
    ? db.all<Row>('SELECT * FROM rulebooks WHERE company_id = :id AND book = :key ORDER BY number DESC', {
        id: company.id,
        key: body.key
      })
    : [];
  if (body.key && versions.length === 0) throw notFound('This checklist');
  const draft = versions.find(({ status }) => status === 'draft');
  // With no draft open the caller must expect revision 0; otherwise the number must equal the
  // draft's own.
  if ((draft?.revision ?? 0) !== body.expected_revision) throw versionConflict();
  // Versions are sorted newest first, so this refuses a save based on anything but the latest one.
  if (body.seen_id && versions[0]?.id !== body.seen_id) throw versionConflict();
  const columns = {
    name,
    country_code: body.country_code,
    requirements: JSON.stringify(body.requirements),
    updated_at: now
  };
  // An open draft keeps its id and number. Otherwise the next number is taken: after versions 1
  // and 2 the draft is 3, and a new checklist starts at 1.
  const id = draft?.id ?? newId();
  if (draft) db.update('rulebooks', id, { ...columns, revision: draft.revision + 1 });
  else
    db.insert('rulebooks', {
      id,
      company_id: company.id,
      book: body.key ?? newId(),
      status: 'draft',
      number: (versions[0]?.number ?? 0) + 1,
      created_at: now,
      ...columns
    });
  return show(find(db, company.id, id));
});

handle(applyRulebook, ({ db, company, params, body, now }) => {
  const draft = find(db, company.id, params.rulebookId);
  if (draft.status !== 'draft' || draft.revision !== body.expected_revision) throw versionConflict();
  // Retiring comes before activating, or the new version would be retired as well.
  db.run("UPDATE rulebooks SET status = 'retired' WHERE book = :book AND status = 'active'", {
    book: draft.book
  });
  db.update('rulebooks', draft.id, { status: 'active', approved_at: now, updated_at: now });
  for (const portfolio of listPortfolioRows(db, company.id)) checkLater(db, portfolio);
  return show(find(db, company.id, draft.id));
});

handle(discardRulebook, ({ db, company, params }) => {
  const draft = find(db, company.id, params.rulebookId);
  // Active and retired versions are kept; only a draft can be deleted.
  if (draft.status !== 'draft')
    throw new Refusal(409, 'RULEBOOK_APPLIED', 'A checklist that was applied stays');
  db.run('DELETE FROM rulebooks WHERE id = :id', { id: draft.id });
});
