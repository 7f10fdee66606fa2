import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import {
  announce,
  holdForReview,
  listHeld,
  settleArrival,
  waitingArrivals,
  type Arrival
} from '../peppol/arrivals.ts';
import { findDocument } from '../peppol/store.ts';
import { takeIn } from '../purchases/candidates.ts';
import { beginRun, endRun, type RunRow } from './runs.ts';
import { addWorkflow, findActive, findWorkflow } from './store.ts';

const template = 'peppol_purchases';

// Invoices that come over Peppol go on to the review of incoming ones.
during('peppol.received', (db, arrival) => {
  if (findActive(db, arrival.companyId, template)) takeArrival(db, arrival);
});

during('peppol.activated', (db, { companyId }) => {
  // Whoever has removed or paused it since doesn't get it back.
  if (findWorkflow(db, companyId, template)) return;
  addWorkflow(db, { company_id: companyId, template, is_system: 1 }, new Date().toISOString());
  takeWaiting(db, companyId);
});

/** What has come while nothing took it. */
export function takeWaiting(db: Database, companyId: string) {
  for (const arrival of waitingArrivals(db, companyId)) takeArrival(db, arrival);
}

function takeArrival(db: Database, { companyId, documentId, file }: Arrival) {
  const { document_reference: number, counterparty_name: sender } = findDocument(db, documentId)!;
  const run = beginRun(db, {
    company_id: companyId,
    template,
    source: documentId,
    subject: [number, sender].filter(Boolean).join(', ')
  });
  const origin = { companyId, source: 'peppol' as const, at: new Date().toISOString() };
  const [candidate] = takeIn(db, [file], origin).candidates;
  if (candidate?.status === 'processing') db.update('integration_runs', run.id, { work: candidate.id });
  // The same document is there already, from a mail for instance, or even in the books.
  else if (candidate) hold(db, run);
  else settle(db, run);
}

during('incoming-invoice.read', (db, { candidateId, errorCode }) => {
  const runs = db.all<RunRow>(
    "SELECT * FROM integration_runs WHERE work = :candidateId AND template = :template AND status = 'running'",
    { candidateId, template }
  );
  for (const run of runs) {
    if (errorCode) settle(db, run, errorCode);
    else hold(db, run);
  }
});

during('incoming-invoice.settled', (db, { companyId, fileHash, isImported }) => {
  for (const { id } of listHeld(db, companyId, fileHash)) {
    settleArrival(db, id, isImported ? '' : 'REMOVED_FROM_REVIEW');
  }
});

/** Its part is done; the invoice waits for a person. */
function hold(db: Database, run: RunRow) {
  endRun(db, run, 'completed');
  holdForReview(db, run.source);
}

function settle(db: Database, run: RunRow, errorCode = '') {
  endRun(db, run, errorCode ? 'failed' : 'completed', errorCode);
  settleArrival(db, run.source, errorCode);
}

export function retryArrival(db: Database, { source }: RunRow) {
  const document = findDocument(db, source);
  if (document) announce(db, document);
}
