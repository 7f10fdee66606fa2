import { changeNumbering, getNumbering, previewNextNumber, previewNumbering } from '#contract/numbering.ts';
import { numberingTypes } from '#domain/invoice-types.ts';
import { defaultNumbering, hasCounter, type NumberingSettings } from '#domain/numbering.ts';
import { dayOf } from '../core/days.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { Refusal, versionConflict } from '../core/refusal.ts';
import { findNumbering, nextNumber } from './numbers.ts';
import './tables.ts';

/** "KO" and "KZ" say something in Serbian only. */
const prefixesAbroad = { '381': 'CN-', '383': 'DN-' };

during('company.created', (db, { company_id, region }) => {
  if (region === 'rs') return;
  const settings = { ...defaultNumbering, prefixes: prefixesAbroad };
  db.insert('numbering_settings', { company_id, settings: JSON.stringify(settings) });
});

handle(getNumbering, ({ db, company, now }) => findNumbering(db, company.id, dayOf(now)));

/** The search for a free number would never end. */
function refuseUncounted(settings: NumberingSettings) {
  if (hasCounter(settings)) return;
  throw new Refusal(422, 'COUNTER_MISSING', 'Without its counter the pattern gives every invoice one number');
}

handle(changeNumbering, ({ db, company, now, body: { version, ...settings } }) => {
  refuseUncounted(settings);
  const today = dayOf(now);
  const changed = db.run(
    `INSERT INTO numbering_settings (company_id, settings, year, version) VALUES (:companyId, :settings, :year, 1)
     ON CONFLICT (company_id) DO UPDATE SET settings = :settings, year = :year, version = version + 1
     WHERE version = :version`,
    { companyId: company.id, settings: JSON.stringify(settings), year: today.slice(0, 4), version }
  );
  if (!changed) throw versionConflict();
  return findNumbering(db, company.id, today);
});

handle(previewNumbering, ({ db, company, now, body }) => {
  refuseUncounted(body);
  const today = dayOf(now);
  return numberingTypes.map((type) => {
    const current = nextNumber(db, company.id, type, today);
    const next = nextNumber(db, company.id, type, today, body);
    return {
      type,
      next_invoice_number: next.number,
      begins_anew: current.isCounted && !next.isCounted && current.series !== next.series
    };
  });
});

handle(previewNextNumber, ({ db, company, body, now }) => ({
  next_invoice_number: nextNumber(db, company.id, body.type, body.day ?? dayOf(now)).number
}));
