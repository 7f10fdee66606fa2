/*
 * Keeps a company's internal acts, which are uploaded as signed files, and answers for their list,
 * their numbers, their PDFs and the certificates that signed them. The signatures of a new act are
 * inspected before anything is written. The serial number and the end of validity that are stored
 * come from that inspection, while the act's number and the person come from the form. The hash of
 * the file leads to the stored PDF and is taken out of the act before it is shown.
 */
import { v7 as newId } from 'uuid';
import {
  checkActNumber,
  createInternalAct,
  getInternalActPdf,
  listInternalActs,
  type InternalAct
} from '#contract/internal-acts.ts';
import { listVerifiedCertificates } from '#contract/reference.ts';
import { userIdOf } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { companyOf, FileAnswer, handle, handleSlowly } from '../../core/handle.ts';
import { Refusal } from '../../core/refusal.ts';
import { inspectSignatures } from '../../office/signatures.ts';
import './tables.ts';

companyOf(
  'actId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM internal_acts WHERE id = :id', { id })?.company_id
);

type Row = Omit<InternalAct, 'content_type'> & { file_hash: string };

/**
 * The act is taken to exist, so this is for an id that is known to be there, such as one just
 * inserted.
 */
const findAct = (db: Database, id: string) =>
  db.one<Row>('SELECT id, name, valid_until, created_at, file_hash FROM internal_acts WHERE id = :id', {
    id
  })!;

const show = ({ file_hash: _hash, ...act }: Row): InternalAct => ({
  ...act,
  content_type: 'application/pdf'
});

/**
 * The number is trimmed here just as it is before it is stored, so " 12 " finds 12. It has to be
 * unique within one company only.
 */
const isNumberTaken = (db: Database, companyId: string, number: string) =>
  db.one('SELECT 1 FROM internal_acts WHERE company_id = :companyId AND act_number = :number', {
    companyId,
    number: number.trim()
  }) !== undefined;

handle(listInternalActs, ({ db, company }) =>
  db
    .all<Row>(
      `SELECT id, name, valid_until, created_at, file_hash FROM internal_acts
       WHERE company_id = :companyId ORDER BY created_at DESC, id DESC`,
      { companyId: company.id }
    )
    .map(show)
);

handle(checkActNumber, ({ db, company, body }) => ({
  exists: isNumberTaken(db, company.id, body.act_number)
}));

/** Whose signature counts is read from the signed act itself, whatever the caller says of it. */
handleSlowly(createInternalAct, async ({ service, db, company, caller, now, uploads, body, change }) => {
  const file = uploads.find(({ field }) => field === 'file');
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file in the part "file"');
  // The inspection is awaited outside `change`, so the writing does not have to wait for it.
  const { Signatures = [] } = await inspectSignatures(service, file.hash);
  // The serial number from the form only picks one of the signatures in the file. If none was made
  // with that certificate, or its status is 'TOTAL-FAILED', the act is refused. Other statuses are
  // accepted.
  const own = Signatures.find(({ Certificate }) => Certificate?.SerialNumber === body.serial_number);
  if (!own?.Certificate || own.Status === 'TOTAL-FAILED') {
    throw new Refusal(422, 'NOT_SIGNED', 'The act is not signed with the certificate that it names');
  }
  const { SerialNumber: serialNumber, ValidTo: validTo } = own.Certificate;

  return change(() => {
    const number = body.act_number.trim();
    // The number is checked here even if checkActNumber called it free, since another act may have
    // taken it while the signatures were being inspected.
    if (isNumberTaken(db, company.id, number)) {
      throw new Refusal(409, 'ACT_NUMBER_TAKEN', `There is an internal act ${number} already`, {
        details: { field: 'actNumber' }
      });
    }
    const id = newId();
    db.insert('internal_acts', {
      id,
      company_id: company.id,
      // The act is a Serbian document, whatever language its author's page speaks.
      name: `Odluka ${number}, ${body.person_name.trim()}`,
      act_number: number,
      person_name: body.person_name.trim(),
      person_position: body.person_position.trim(),
      serial_number: serialNumber,
      valid_until: validTo.slice(0, 10),
      file_hash: file.hash,
      created_by: userIdOf(caller),
      created_at: now
    });
    return show(findAct(db, id));
  });
});

handle(getInternalActPdf, ({ db, params }) => {
  const { name, file_hash: hash } = findAct(db, params.actId);
  // A number such as 12/2026 is part of the name, and its slash cannot stand in a file name, so
  // the file says 12-2026.
  return new FileAnswer(`${name.replaceAll('/', '-')}.pdf`, 'application/pdf', { hash });
});

// A certificate is listed once however many acts it signed, in the order of the first act of each.
handle(listVerifiedCertificates, ({ db, company }) =>
  db.all(
    'SELECT serial_number FROM internal_acts WHERE company_id = :companyId GROUP BY serial_number ORDER BY min(created_at)',
    { companyId: company.id }
  )
);
