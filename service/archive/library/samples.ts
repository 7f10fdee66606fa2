/*
 * Adds example data to one company's archive: tags and a comment on documents that are already
 * there, a paper document and a scan dated some years back, and a second copy of a file in the
 * drive. It finds people, types and documents by name, so all of these, and a workspace that isn't
 * a system one, must be in the database before it runs. What it adds through addDocument and
 * insertNode goes under one made-up call, in which the first of the two users is the caller.
 */
import { v7 as newId } from 'uuid';
import type { User } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { readRow, visitOf } from '../../drive/nodes.ts';
import { currentHash, insertNode } from '../../drive/tree.ts';
import { listWorkspaces } from '../../drive/workspaces.ts';
import { addDocument } from '../documents.ts';
import { addTag } from './library.ts';

/**
 * Each key must be the name of a document of the company, since the loop below uses what newest
 * finds without a check.
 */
const tags: Record<string, string[]> = {
  'Aneks za lokal 2': ['zakup', 'lokal 2', 'Dunav Elektro', 'depozit'],
  'Okvirni sporazum o ventilima': ['Morava Pak'],
  'PDV prijava za mart': ['pdv'],
  'Polisa osiguranja opreme': ['osiguranje'],
  'Popis opreme': ['popis', 'magacin']
};

/** Tags, a remark, old paper, and files that somebody has kept twice. */
export function addSampleLibrary(db: Database, companyId: string, now: string) {
  // The order counts: the first name becomes the caller, the second the writer of the comment.
  const [user, colleague] = ['milica.saric', 'nikola.djukic'].map((username) =>
    db.one<User>(
      'SELECT id, username, email, first_name, last_name, type FROM users WHERE username = :username',
      {
        username
      }
    )!
  );
  const call = {
    db,
    now,
    caller: { kind: 'person', user: user!, sessionId: '' } as const,
    company: { id: companyId, region: 'rs' } as const
  };
  const typeOf = (name: string) =>
    db.one<{ id: string; saving_duration: number }>(
      `SELECT types.id, saving_duration FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
       WHERE company_id = :companyId AND types.name = :name`,
      { companyId, name }
    )!;
  // Several documents may share a name, and the one with the latest date comes first.
  const newest = (name: string) =>
    db.one<{ id: string; node_id: number }>(
      'SELECT id, node_id FROM archive_documents WHERE company_id = :companyId AND name = :name ORDER BY date DESC',
      { companyId, name }
    )!;

  for (const [name, words] of Object.entries(tags)) {
    for (const tag of words) addTag(db, companyId, newest(name).id, tag);
  }
  db.insert('archive_comments', {
    id: newId(),
    document_id: newest('Aneks za lokal 2').id,
    user_id: colleague!.id,
    text: 'Depozit se vraća po isteku zakupa.',
    created_at: now
  });

  // Dates are counted from the year of now, so the documents keep their age: in 2030 they are
  // dated 2026 and 2028.
  const year = Number(now.slice(0, 4));
  // The one lookup here that may find nothing: without a storage unit the paper document simply
  // has no place.
  const unit = db.one<{ id: string }>(
    `SELECT units.id FROM storage_units units JOIN storage_locations places ON places.id = location_id
     WHERE company_id = :companyId ORDER BY units.id DESC`,
    { companyId }
  );
  const claims = typeOf('Reklamacije kupaca');
  addDocument(call, undefined, {
    name: 'Reklamacija MP-1104, zapisnik',
    type_id: claims.id,
    date: `${year - 4}-04-02`,
    status: 'archived',
    storage_id: unit?.id
  });

  // The content a document already has. Giving it to another file is what makes the same file
  // appear twice.
  const contentOf = (name: string) => currentHash(db, readRow(db, newest(name).node_id))!;
  const policies = typeOf('Polise osiguranja');
  addDocument(
    call,
    { name: 'skan-0398.pdf', type: 'application/pdf', ...contentOf('Polisa osiguranja opreme') },
    {
      name: 'skan-0398',
      type_id: policies.id,
      date: `${year - 2}-02-02`,
      status: 'archived'
    }
  );
  const { root_id: rootId } = listWorkspaces(db, companyId).find(({ is_system: isSystem }) => !isSystem)!;
  insertNode(
    visitOf(call),
    { row: readRow(db, rootId), companyId },
    { name: 'Popis opreme KONAČNO.pdf', mime_type: 'application/pdf' },
    contentOf('Popis opreme')
  );
}
