import { changeNumbering, getNumbering, previewNextNumber } from '#contract/numbering.ts';
import { hasCounter } from '#domain/numbering.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { findNumbering, nextNumber } from './numbers.ts';
import './tables.ts';

handle(getNumbering, ({ db, company }) => findNumbering(db, company.id));

handle(changeNumbering, ({ db, company, body: { version, ...settings } }) => {
  if (!hasCounter(settings)) {
    throw new Refusal(
      422,
      'COUNTER_MISSING',
      'Without its counter the pattern gives every invoice one number'
    );
  }
  const changed = db.run(
    `INSERT INTO numbering_settings (company_id, settings, version) VALUES (:companyId, :settings, 1)
     ON CONFLICT (company_id) DO UPDATE SET settings = :settings, version = version + 1 WHERE version = :version`,
    { companyId: company.id, settings: JSON.stringify(settings), version }
  );
  if (!changed) throw new Refusal(409, 'VERSION_CONFLICT', 'Somebody else has changed this meanwhile');
  return findNumbering(db, company.id);
});

handle(previewNextNumber, ({ db, company, body, now }) => ({
  next_invoice_number: nextNumber(db, company.id, body.type, dayOf(now)).number
}));
