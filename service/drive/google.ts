import { setTimeout as wait } from 'node:timers/promises';
import {
  disconnectGoogleWorkspace,
  listGoogleConnections,
  listGoogleFolders,
  startGoogleConnection,
  syncGoogleWorkspace
} from '#contract/drive-google.ts';
import { drivePermission } from '#contract/drive.ts';
import type { Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { mimeTypeOf } from './mime-types.ts';
import { findNode, visitOf } from './nodes.ts';
import { toNodeId } from './rights.ts';
import { findNamesake, insertNode, placeOf } from './tree.ts';
import { findWorkspace } from './workspaces.ts';

/** What stands in for Google on this machine: one account with its folders, of which one can't be read. */
const sampleFolders = [
  {
    id: 'sample-marketing',
    name: 'Marketing',
    path: 'Moj disk',
    updated_at: '2026-03-12T09:20:00.000Z',
    files: {
      'Plan kampanje.txt':
        'Plan kampanje za jesenji sajam: štand, katalog, pozivnice kupcima iz Novog Sada i Niša.',
      'Kontakti medija.csv': 'Redakcija;Telefon\nPrivredni pregled;011 555 0110\nTehnika danas;021 555 0172'
    }
  },
  {
    id: 'sample-photos',
    name: 'Fotografije opreme',
    path: 'Moj disk / Marketing',
    updated_at: '2026-05-02T14:05:00.000Z',
    files: { 'Spisak snimaka.txt': 'Hala 2, pumpe i ventili. Snimljeno u maju.' }
  },
  { id: 'sample-locked', name: 'Arhiva 2019', path: 'Moj disk', updated_at: null, files: undefined }
];

type Connection = { id: string; google_email: string };

const findConnection = (db: Database, companyId: string, id: string) =>
  db.one<Connection>(
    'SELECT id, google_email FROM drive_google_connections WHERE id = :id AND company_id = :companyId',
    { id, companyId }
  );

handle(listGoogleConnections, ({ db, company }) =>
  db.all<Connection>('SELECT id, google_email FROM drive_google_connections WHERE company_id = :companyId', {
    companyId: company.id
  })
);

handle(startGoogleConnection, () => {
  throw new Refusal(409, 'GOOGLE_NOT_CONFIGURED', 'This service is not registered with Google Drive');
});

handle(listGoogleFolders, ({ db, company, params }) => {
  if (!findConnection(db, company.id, params.googleConnectionId)) throw notFound('This Google account');
  return sampleFolders.map(({ files: _files, ...folder }) => folder);
});

const job = 'DRIVE_GOOGLE_SYNC';

function findGoogleWorkspace(db: Database, id: string) {
  const workspace = findWorkspace(db, toNodeId(id) ?? 0);
  if (!workspace || workspace.deleted_at) throw notFound('This drive');
  if (workspace.provider !== 'google_drive') {
    throw new Refusal(409, 'NOT_GOOGLE_DRIVE', 'This drive does not lie on Google Drive');
  }
  return workspace;
}

handle(syncGoogleWorkspace, (call) => {
  const { db, company, caller, params } = call;
  const workspace = findGoogleWorkspace(db, params.workspaceId);
  findNode(visitOf(call), workspace.root_id, drivePermission.write);
  if (!workspace.oauth_connection_id) {
    throw new Refusal(409, 'GOOGLE_DISCONNECTED', 'Connect this drive to a Google account first');
  }
  if (workspace.sync_status === 'syncing') return;
  db.run("UPDATE drive_workspaces SET sync_status = 'syncing', sync_error = NULL WHERE id = :id", {
    id: workspace.id
  });
  startJob(db, job, { companyId: company.id }, { id: workspace.id, caller });
});

defineJob<{ id: number; caller: Caller }>(
  job,
  async ({ service }, { id, caller }) => {
    const { db, files } = service;
    // As long as a small folder takes there.
    await wait(2500, undefined, { ref: false });
    if (service.closed) return;
    const now = new Date().toISOString();
    const end = (status: string, error: string | null) =>
      db.run(
        `UPDATE drive_workspaces SET sync_status = :status, sync_error = :error,
           last_synced_at = CASE WHEN :error IS NULL THEN :now ELSE last_synced_at END WHERE id = :id`,
        { id, status, error, now }
      );
    const workspace = findWorkspace(db, id);
    const folder = sampleFolders.find((known) => known.id === workspace?.google_root_id);
    if (!workspace?.oauth_connection_id || !folder?.files) {
      return end('error', 'Google Drive refuses access to this folder');
    }
    await files.storeDuring(async (store) => {
      const visit = visitOf({ db, caller, now });
      for (const [name, text] of Object.entries(folder.files)) {
        const bytes = Buffer.from(text);
        if (findNamesake(db, workspace.root_id, name)) continue;
        const file = await store(bytes);
        db.transaction(() =>
          insertNode(
            visit,
            placeOf(findNode(visit, workspace.root_id)),
            { name, mime_type: mimeTypeOf(name) },
            file
          )
        );
      }
    });
    end('idle', null);
  },
  { canStop: false }
);

handle(disconnectGoogleWorkspace, ({ db, params }) => {
  const { id } = findGoogleWorkspace(db, params.workspaceId);
  db.run(
    `UPDATE drive_workspaces SET oauth_connection_id = NULL, sync_status = 'error', sync_error = NULL
     WHERE id = :id`,
    { id }
  );
});
