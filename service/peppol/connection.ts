import { v7 as newId } from 'uuid';
import type { PeppolStatus } from '#contract/peppol.ts';
import { ownParticipants, type Participant } from '#domain/peppol.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { reportIntegration } from '../core/integrations.ts';
import { Refusal } from '../core/refusal.ts';
import './tables.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The company can send and receive from now on. */
    'peppol.activated': { companyId: string };
  }
}

/** "0" is for a service that has no access point to the network. */
const hasAccessPoint = () => process.env.VELMORA_PEPPOL !== '0';

type ConnectionRow = {
  id: string;
  company_id: string;
  participant_scheme: string;
  participant_id: string;
  status: 'inactive' | 'active';
  last_success_at: string | null;
  failing_since: string | null;
};

const findConnection = (db: Database, companyId: string) =>
  db.one<ConnectionRow>('SELECT * FROM peppol_connections WHERE company_id = :companyId', { companyId });

export function readStatus(db: Database, companyId: string): PeppolStatus {
  const { id, participant_scheme, participant_id, status } = {
    ...{ id: '', participant_scheme: '', participant_id: '', status: '' as const },
    ...findConnection(db, companyId)
  };
  return {
    connection: { id, participant_scheme, participant_id, status },
    provider: { configured: hasAccessPoint() }
  };
}

/** Under which number a company sends; nothing while it can't. */
export function findSender(db: Database, companyId: string): Participant | undefined {
  const connection = findConnection(db, companyId);
  if (connection?.status !== 'active' || !hasAccessPoint()) return;
  return { scheme: connection.participant_scheme, id: connection.participant_id };
}

export const isPeppolReady = (db: Database, companyId: string) => findSender(db, companyId) !== undefined;

export function listOwn(db: Database, companyId: string) {
  const company = db.one<{ country: string; pib: string; mb: string }>(
    'SELECT country, pib, mb FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  return ownParticipants(company);
}

/** Chooses the company's number. Whoever could take another's would get that company's invoices. */
export function configure(db: Database, companyId: string, { scheme, id }: Participant) {
  if (!listOwn(db, companyId).some((own) => own.scheme === scheme && own.id === id)) {
    throw new Refusal(400, 'INVALID_INPUT', "This isn't a number of the company", {
      details: { field: 'participant_id' }
    });
  }
  const taken = db.one(
    `SELECT 1 FROM peppol_connections
     WHERE participant_scheme = :scheme AND participant_id = :id AND company_id <> :companyId`,
    { scheme, id, companyId }
  );
  if (taken) {
    throw new Refusal(409, 'PEPPOL_PARTICIPANT_TAKEN', 'Another company takes part under this number');
  }
  const known = findConnection(db, companyId);
  if (known?.participant_scheme === scheme && known.participant_id === id) return;
  const chosen = { participant_scheme: scheme, participant_id: id, status: 'inactive' };
  if (known) db.update('peppol_connections', known.id, chosen);
  else db.insert('peppol_connections', { id: newId(), company_id: companyId, ...chosen });
}

export function activate(db: Database, companyId: string) {
  const connection = findConnection(db, companyId);
  if (!connection || !hasAccessPoint()) throw notConfigured();
  if (connection.status === 'active') return;
  db.update('peppol_connections', connection.id, { status: 'active' });
  emit(db, 'peppol.activated', { companyId });
}

export const disconnect = (db: Database, companyId: string) =>
  db.run('DELETE FROM peppol_connections WHERE company_id = :companyId', { companyId });

export const notConfigured = () =>
  new Refusal(409, 'PEPPOL_NOT_CONFIGURED', 'The company does not take part in the network yet');

/** Whether the access point has answered the company. */
export function noteReach(db: Database, companyId: string, at: string, hasAnswered: boolean) {
  db.run(
    hasAnswered
      ? `UPDATE peppol_connections SET last_success_at = :at, failing_since = NULL WHERE company_id = :companyId`
      : `UPDATE peppol_connections SET failing_since = coalesce(failing_since, :at) WHERE company_id = :companyId`,
    { companyId, at }
  );
}

reportIntegration('peppol', (db, companyId) => {
  const connection = findConnection(db, companyId);
  if (!connection) return;
  const isReady = connection.status === 'active' && hasAccessPoint();
  return {
    state: !isReady ? 'incomplete' : connection.failing_since ? 'failing' : 'working',
    last_success_at: connection.last_success_at
  };
});
