import type { ApEvidenceManifest, TimelineKind } from '#contract/payables.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { readContents } from '../invoices/store.ts';
import { fingerprintOf } from './fingerprint.ts';
import { checkpointOf, type CaseRow, type EventRow } from './store.ts';

const largestManifest = 20 * 1024 * 1024;
const needed: TimelineKind[] = ['received', 'matched', 'submitted', 'approved', 'posted'];

const howToCheck =
  'Each fingerprint is the SHA-256 of its part, written as JSON with sorted keys and without blanks or line breaks, in ' +
  'UTF-8. case_input_fingerprint covers case_input. A checkpoint is covered without its own fingerprint and names that ' +
  'of the one before it. manifest_fingerprint covers the whole file without itself.';

export const listEvents = (db: Database, caseId: string) =>
  db.all<EventRow>('SELECT * FROM ap_events WHERE case_id = :caseId ORDER BY id', { caseId });

/** All that proves how an invoice was paid. What was changed behind the system's back shows as missing. */
export function writeManifest(db: Database, row: CaseRow): ApEvidenceManifest {
  const events = listEvents(db, row.id);
  const [first] = events;
  if (!first) throw new Refusal(404, 'AP_EVIDENCE_NOT_FOUND', 'There is no evidence for this case');
  const checkpoints = events.map((event) => ({ ...checkpointOf(event), fingerprint: event.fingerprint }));
  const input = readContents(db, row.invoice_id);
  const inputFingerprint = fingerprintOf(input);

  const isWhole = events.every(
    (event, place) =>
      event.fingerprint === fingerprintOf(checkpointOf(event)) &&
      event.previous === (events[place - 1]?.fingerprint ?? '')
  );
  const isUnchanged = checkpoints[0]!.references.some(
    ({ type, id }) => type === 'case_input' && id === inputFingerprint
  );
  const missing = [
    ...needed.filter((kind) => !events.some((event) => event.kind === kind)),
    ...(isWhole ? [] : ['unbroken_checkpoints']),
    ...(isUnchanged ? [] : ['unchanged_case_input'])
  ];
  const manifest = {
    format: 'ap-evidence/1',
    how_to_check: howToCheck,
    case_id: row.id,
    invoice_number: row.invoice_number,
    supplier: [row.supplier_name, row.supplier_pib].filter(Boolean).join(', '),
    state: row.state,
    opened_at: row.opened_at,
    completeness: { complete: missing.length === 0, missing },
    case_input: input,
    case_input_fingerprint: inputFingerprint,
    checkpoints
  };
  if (JSON.stringify(manifest).length > largestManifest) {
    throw new Refusal(413, 'AP_EVIDENCE_TOO_LARGE', 'The evidence of this case is too large to be shown');
  }
  return { ...manifest, manifest_fingerprint: fingerprintOf(manifest) };
}
