import { Refusal } from '../core/refusal.ts';
import type { Database } from '../core/database.ts';
import { AccountingUnavailable, type AccountingSystem } from '../payables/accounting.ts';
import { SapUnavailable } from './business-one.ts';
import { findConnection, openConnection } from './connection.ts';

/** Whether SAP may have this posting, so that no other system gets it as well. */
export const wasSentToSap = (db: Database, operationId: string) =>
  db.one('SELECT 1 FROM sap_postings WHERE operation_id = :operationId', { operationId }) !== undefined;

/** A company's own SAP as the system in which its payables are posted. */
export const sapOf = (companyId: string): AccountingSystem => ({
  async post(db, operationId, document) {
    const sap = await open(db, companyId);
    // Noted before it is sent: an answer may get lost.
    if (!wasSentToSap(db, operationId)) {
      const at = new Date().toISOString();
      db.insert('sap_postings', { operation_id: operationId, company_id: companyId, at });
    }
    const posted = await answerOf(sap.post(operationId, document)).catch((error: unknown) => {
      // SAP knows what an earlier try has brought, so it has nothing of what it refuses: another system may get that.
      if (error instanceof Refusal)
        db.run('DELETE FROM sap_postings WHERE operation_id = :operationId', { operationId });
      throw error;
    });
    return keepNumber(db, operationId, posted);
  },
  async find(db, operationId) {
    if (!wasSentToSap(db, operationId)) return;
    const sap = await open(db, companyId);
    const posted = await answerOf(sap.find(operationId));
    return posted && keepNumber(db, operationId, posted);
  }
});

/** What is to be posted waits while the connection is paused, or SAP doesn't let us in. */
async function open(db: Database, companyId: string) {
  const connection = findConnection(db, companyId);
  if (connection?.status !== 'active') throw new AccountingUnavailable('The connection to SAP is not active');
  return openConnection(db, connection).catch((error: unknown) => {
    throw error instanceof Refusal ? new AccountingUnavailable(error.message) : error;
  });
}

async function answerOf<Answer>(work: Promise<Answer>) {
  try {
    return await work;
  } catch (error) {
    if (error instanceof SapUnavailable) throw new AccountingUnavailable(error.message);
    throw error;
  }
}

function keepNumber(db: Database, operationId: string, posted: { number: string }) {
  db.run('UPDATE sap_postings SET number = :number WHERE operation_id = :operationId', {
    number: posted.number,
    operationId
  });
  return posted;
}
