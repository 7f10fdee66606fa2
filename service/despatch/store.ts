import { v7 as newId } from 'uuid';
import type { DespatchAdviceForm, DespatchItem, PaperDespatchForm } from '#contract/despatch-advices.ts';
import type { DespatchDirection, DespatchDocKind, DespatchStatus } from '#domain/despatch.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { notFound, Refusal } from '../core/refusal.ts';

export type AdviceRow = {
  id: string;
  company_id: string;
  api_document_id: number | null;
  number: string;
  doc_kind: DespatchDocKind;
  direction: DespatchDirection;
  status: DespatchStatus;
  issue_date: string;
  partner_name: string;
  partner_pib: string;
  transport_start_date: string | null;
  answer_id: string | null;
  /** Day and time at which the goods have left; empty where no form says it. */
  departed_at: string;
  content: string;
  created_by: string;
  created_at: string;
  version: number;
};

/** What a record holds beside its columns: one of the three forms, and the lines as the viewers show them. */
export type AdviceContent = {
  items: DespatchItem[];
  form?: DespatchAdviceForm;
  paper?: PaperDespatchForm;
  /** Of a receipt advice. */
  note?: string;
  delivered_on?: string;
  /** When the goods arrived, and who of this company has confirmed it. */
  received_at?: string;
  received_by?: string;
};

export type Cause = { at: string; userName?: string; reason?: string };

/** What lists show of a record: never its content, which can be large. */
export const listedColumns = `id, api_document_id, number, doc_kind, direction, status, issue_date, partner_name,
  partner_pib, transport_start_date, answer_id, departed_at, version`;

export const readContent = (row: Pick<AdviceRow, 'content'>) => JSON.parse(row.content) as AdviceContent;

export function findAdvice(db: Database, companyId: string, id: string) {
  // As one condition it would lead through all that the company has.
  const row = db.one<AdviceRow>(
    `SELECT * FROM despatch_advices WHERE company_id = :companyId AND id = :id UNION ALL
     SELECT * FROM despatch_advices
     WHERE company_id = :companyId AND api_document_id = CAST(:id AS INTEGER) AND :id NOT GLOB '*[^0-9]*'`,
    { companyId, id }
  );
  if (!row) throw notFound('This dispatch advice');
  return row;
}

type NewAdvice = Pick<
  AdviceRow,
  | 'company_id'
  | 'number'
  | 'doc_kind'
  | 'direction'
  | 'status'
  | 'issue_date'
  | 'partner_name'
  | 'partner_pib'
> &
  Partial<AdviceRow>;

export function addAdvice(
  db: Database,
  { id = newId(), ...row }: NewAdvice,
  content: AdviceContent,
  cause: Cause
) {
  if (row.direction === 'OUT') refuseTakenNumber(db, row);
  db.insert('despatch_advices', {
    id,
    ...row,
    departed_at: departureOf(content),
    content: JSON.stringify(content),
    search_text: searchTextOf(row),
    created_by: cause.userName ?? '',
    created_at: cause.at
  });
  recordStep(db, id, '', row.status, cause);
  return id;
}

export const departureOf = ({ form }: AdviceContent) =>
  form?.stvarni_polazak_datum
    ? [form.stvarni_polazak_datum, form.stvarni_polazak_vreme].filter(Boolean).join('T')
    : '';

export const searchTextOf = (row: Pick<AdviceRow, 'number' | 'partner_name' | 'partner_pib'>) =>
  foldText(`${row.number} ${row.partner_name} ${row.partner_pib}`);

/** Who writes a whole form names the version that he saw: nobody else's change may be lost under it. */
export type Seen = { id: string; version?: number };

/** Brings a record to another state and keeps the step in its history. */
export function changeAdvice(
  db: Database,
  row: AdviceRow,
  changes: Partial<AdviceRow>,
  cause: Cause,
  { version = row.version }: Partial<Seen> = {}
) {
  const changed = db.updateVersion('despatch_advices', row.id, version, changes);
  const { status = row.status } = changes;
  if (status !== row.status) recordStep(db, row.id, row.status, status, cause);
  return changed;
}

function recordStep(
  db: Database,
  id: string,
  from: string,
  to: string,
  { at, userName = '', reason = '' }: Cause
) {
  db.insert('despatch_events', {
    advice_id: id,
    previous_status: from,
    new_status: to,
    event_at: at,
    user_name: userName,
    reason
  });
}

type Numbered = Pick<AdviceRow, 'company_id' | 'doc_kind' | 'number' | 'status'> & { id?: string };

export function refuseTakenNumber(db: Database, { id = '', status, ...numbered }: Numbered) {
  if (status === 'Draft' || !isNumberTaken(db, numbered, id)) return;
  throw new Refusal(409, 'NUMBER_TAKEN', `${numbered.number} is already the number of a document`, {
    details: { next_despatch_number: nextNumber(db, numbered.company_id, numbered.doc_kind) }
  });
}

const isNumberTaken = (
  db: Database,
  { company_id, doc_kind, number }: Omit<Numbered, 'status'>,
  except = ''
) =>
  db.one(
    `SELECT 1 FROM despatch_advices WHERE company_id = :company_id AND doc_kind = :doc_kind AND number = :number
       AND direction = 'OUT' AND status <> 'Draft' AND id <> :except`,
    { company_id, doc_kind, number, except }
  ) !== undefined;

/** Whoever sends that draft would have to think of another one. A number that the page has filled in moves on. */
const isTypedInDraft = (db: Database, { company_id, doc_kind, number }: Omit<Numbered, 'status'>) =>
  db.one(
    `SELECT 1 FROM despatch_advices WHERE company_id = :company_id AND doc_kind = :doc_kind AND number = :number
       AND direction = 'OUT' AND status = 'Draft' AND content ->> '$.form.is_number_offered' IS NOT 1`,
    { company_id, doc_kind, number }
  ) !== undefined;

const prefixes = { DESPATCH: 'OT', RECEIPT: 'PR' };

/** The first number of the year that no document of the company has or wants. Numbers that people type leave gaps. */
export function nextNumber(
  db: Database,
  companyId: string,
  kind: DespatchDocKind,
  year = Number(dayOf(new Date().toISOString()).slice(0, 4))
) {
  const numberAt = (place: number) => `${prefixes[kind]}-${year}-${String(place).padStart(4, '0')}`;
  const last = db.one<{ number: string }>(
    `SELECT number FROM despatch_advices
     WHERE company_id = :companyId AND doc_kind = :kind AND direction = 'OUT' AND status <> 'Draft'
       AND number GLOB :pattern AND length(number) <= :longest
     ORDER BY length(number) DESC, number DESC LIMIT 1`,
    {
      companyId,
      kind,
      pattern: `${prefixes[kind]}-${year}-[0-9][0-9][0-9][0-9]*`,
      // Longer ones are bar codes and the like: beyond 16 digits adding one changes nothing, and the search never ends.
      longest: numberAt(999_999_999).length
    }
  );
  let place = last ? Number(last.number.split('-').pop()) + 1 || 1 : 1;
  for (; ; place += 1) {
    const numbered = { company_id: companyId, doc_kind: kind, number: numberAt(place) };
    if (!isNumberTaken(db, numbered) && !isTypedInDraft(db, numbered)) return numbered.number;
  }
}
