import type { DespatchAdvice, DespatchAdviceForm } from '#contract/despatch-advices.ts';
import type { InvoiceLink, StatusEvent } from '#contract/invoices.ts';
import { despatchDeeds, waitsForCompany } from '#domain/despatch.ts';
import type { Database } from '../core/database.ts';
import { readContent, type AdviceRow } from './store.ts';

/** Without what only the single record shows: lines, history and form. */
export function toListed(row: Omit<AdviceRow, 'content'>): DespatchAdvice {
  const partner =
    row.direction === 'OUT'
      ? { receiver_name: row.partner_name, receiver_pib: row.partner_pib }
      : { sender_name: row.partner_name, sender_pib: row.partner_pib };
  return {
    id: row.id,
    ...(row.api_document_id === null ? {} : { api_document_id: String(row.api_document_id) }),
    external_id: row.number,
    doc_kind: row.doc_kind,
    direction: row.direction,
    status: row.status,
    issue_date: row.issue_date,
    transport_start_date: row.transport_start_date,
    ...(row.departed_at && { actual_despatch_time: row.departed_at }),
    receipt_id: row.doc_kind === 'DESPATCH' ? row.answer_id : null,
    lifecycle: lifecycleOf(row),
    version: row.version,
    ...partner
  };
}

export function toAdvice(db: Database, row: AdviceRow): DespatchAdvice {
  const {
    items,
    form,
    paper,
    note,
    delivered_on,
    received_at: arrival,
    received_by: receiver
  } = readContent(row);
  const events = db.all<StatusEvent>(
    `SELECT previous_status, new_status, event_at, event_at AS created_at, user_name, reason
     FROM despatch_events WHERE advice_id = :id ORDER BY event_at, id`,
    { id: row.id }
  );
  const listed = toListed(row);
  return {
    ...listed,
    items,
    links: linksOf(db, row),
    status_history: events,
    lifecycle: { ...listed.lifecycle!, events },
    ...(form && {
      vehicle_plate: form.registarska_oznaka,
      transport_date: form.stvarni_polazak_datum,
      note_short: form.napomena,
      partner_address: addressOf(row.direction === 'OUT' ? form.primalac : form.posiljalac),
      pickup_place: placeOf(form.preuzimanje),
      delivery_place: placeOf(form.isporuka),
      delivery_end: [form.kraj_isporuke_datum, form.kraj_isporuke_vreme].filter(Boolean).join('T')
    }),
    ...(note && { note_short: note }),
    ...(delivered_on && { delivered_on }),
    ...(arrival && { received_at: arrival }),
    ...(receiver && { recievers_name: receiver }),
    ...(row.direction === 'OUT' && row.created_by ? { driver_name: row.created_by } : {}),
    ...(paper && { format: 'paper', note_short: paper.napomena }),
    ...(paper || row.status === 'Draft' ? { form_data: JSON.stringify(paper ?? form) } : {})
  };
}

const addressOf = ({ adresa, postanski_broj: zip, grad }: DespatchAdviceForm['primalac']) =>
  [adresa, [zip, grad].filter(Boolean).join(' ')].filter(Boolean).join(', ');
const placeOf = ({ ulica, broj, grad }: DespatchAdviceForm['isporuka']) =>
  [[ulica, broj].filter(Boolean).join(' '), grad].filter(Boolean).join(', ');

const groups: Partial<Record<AdviceRow['status'], NonNullable<DespatchAdvice['lifecycle']>['status_group']>> =
  {
    Draft: 'draft',
    Paper: 'done',
    Fulfilled: 'done',
    Accepted: 'done',
    Rejected: 'cancelled',
    Cancelled: 'cancelled'
  };

function lifecycleOf(row: Omit<AdviceRow, 'content'>): NonNullable<DespatchAdvice['lifecycle']> {
  const standing = { ...row, receipt_id: row.answer_id };
  const waits = waitsForCompany(standing);
  const [deed] = despatchDeeds(standing);
  return {
    status_group: waits ? 'needs_action' : (groups[row.status] ?? 'in_progress'),
    next_action: row.status === 'Draft' ? 'send' : waits ? (deed as 'start') : '',
    blocking_reason: '',
    warnings: [],
    events: []
  };
}

/** The advice on the other side, and the invoices that name this one. */
function linksOf(db: Database, row: AdviceRow): InvoiceLink[] {
  const common = { link_type: 'despatch_advice', amount: null, currency: '' } as const;
  const invoices = db.all<{ id: string; number: string }>(
    `SELECT invoices.id, invoice_number AS number FROM invoice_links JOIN invoices ON invoices.id = invoice_id
     WHERE link_type = 'despatch_advice' AND target_id = :id AND released_at IS NULL AND company_id = :companyId`,
    { id: row.id, companyId: row.company_id }
  );
  const answer = db.one<{ id: string; number: string; doc_kind: 'DESPATCH' | 'RECEIPT' }>(
    'SELECT id, number, doc_kind FROM despatch_advices WHERE id = :id',
    { id: row.answer_id }
  );
  return [
    ...(answer ? [{ ...common, ...answer }] : []),
    ...invoices.map((invoice) => ({ ...common, ...invoice, doc_kind: 'invoice' as const }))
  ];
}
