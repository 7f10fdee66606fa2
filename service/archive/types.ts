import { v7 as newId } from 'uuid';
import {
  addDocumentGroup,
  addDocumentSubgroup,
  editDocumentSubgroup,
  getDocumentCatalogue,
  importDocumentTypes,
  listDocumentGroups,
  moveDocumentSubgroup,
  renameDocumentGroup,
  reservedGroupNames,
  type DocumentCatalogue,
  type DocumentGroup,
  type DocumentSubgroup
} from '#contract/archive-types.ts';
import { getDocumentTree } from '#contract/archive.ts';
import { retentionRule } from '#domain/retention.ts';
import type { Database } from '../core/database.ts';
import { companyOf, handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { addToOpenBooks } from './books/books.ts';
import { followType, syncOpenBooks } from './books/sync.ts';
import { documentCatalogue } from './document-types.ts';
import './tables.ts';

companyOf(
  'groupId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM document_groups WHERE id = :id', { id })
      ?.company_id
);
companyOf(
  'subgroupId',
  (db, id) =>
    db.one<{ company_id: string }>(
      `SELECT company_id FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
       WHERE types.id = :id`,
      { id }
    )?.company_id
);

type Group = Pick<DocumentGroup, 'id' | 'name'> & { is_system: number };

handle(listDocumentGroups, ({ db, company }) => readGroups(db, company.id));
handle(getDocumentTree, ({ db, company }) => ({ raw: readGroups(db, company.id) }));

function readGroups(db: Database, companyId: string) {
  const at = { companyId };
  const types = Map.groupBy(
    db.all<DocumentSubgroup>(
      `SELECT types.* FROM document_subgroups types JOIN document_groups ON document_groups.id = group_id
       WHERE company_id = :companyId ORDER BY types.id`,
      at
    ),
    ({ group_id }) => group_id
  );
  return db
    .all<Group>(
      'SELECT id, name, is_system FROM document_groups WHERE company_id = :companyId ORDER BY id',
      at
    )
    .map(({ id, name, is_system }) => ({
      id,
      name,
      is_system: Boolean(is_system),
      subgroups: types.get(id) ?? []
    }));
}

handle(addDocumentGroup, ({ db, company, body }) => {
  if (reservedGroupNames.includes(body.name.trim().toLowerCase())) {
    throw new Refusal(409, 'NAME_RESERVED', `"${body.name}" is the name of a group of the system`);
  }
  const id = newId();
  db.insert('document_groups', { id, company_id: company.id, name: body.name });
  return { id };
});

handle(renameDocumentGroup, ({ db, company, params, body }) => {
  findOwnGroup(db, company.id, params.groupId);
  db.update('document_groups', params.groupId, { name: body.name });
});

handle(addDocumentSubgroup, ({ db, company, body }) => {
  findOwnGroup(db, company.id, body.group_id);
  const id = newId();
  db.insert('document_subgroups', { id, group_id: body.group_id, ...readType(body) });
  addToOpenBooks(db, company.id, id);
  return { id, version: 1 };
});

handle(editDocumentSubgroup, ({ db, company, params, body }) => {
  const { id, version } = findOwnType(db, company.id, params.subgroupId);
  const written = db.updateVersion('document_subgroups', id, body.version ?? version, readType(body));
  followType(db, company.id, id);
  return written;
});

handle(moveDocumentSubgroup, ({ db, company, params, body }) => {
  findOwnType(db, company.id, params.subgroupId);
  findOwnGroup(db, company.id, body.new_group_id);
  db.update('document_subgroups', params.subgroupId, { group_id: body.new_group_id });
});

const offered = documentCatalogue.filter(({ isSystem }) => !isSystem);
const everywhere = {
  'Osnivanje i upravljanje': [],
  Računovodstvo: [],
  Porezi: [],
  Zaposleni: [],
  'Pravni poslovi i prepiska': []
};
const templates: DocumentCatalogue['templates'] = [
  { id: 'trade', preselected: { ...everywhere, 'Nabavka i prodaja': [], 'Imovina i osiguranje': [] } },
  {
    id: 'services',
    preselected: {
      ...everywhere,
      'Nabavka i prodaja': ['Izlazne fakture', 'Ulazne fakture', 'Ugovori sa kupcima i dobavljačima']
    }
  },
  ...(
    [
      ['building', 'Gradnja'],
      ['transport', 'Prevoz'],
      ['catering', 'Ugostiteljstvo'],
      ['production', 'Proizvodnja']
    ] as const
  ).map(([id, group]) => ({
    id,
    preselected: {
      ...everywhere,
      'Nabavka i prodaja': [],
      'Imovina i osiguranje': [],
      'Bezbednost i zdravlje na radu': [],
      [group]: []
    }
  }))
];

handle(getDocumentCatalogue, () => ({
  groups: offered.map(({ name, types }) => ({
    name,
    subgroups: types.map((type) => ({ ...type, broj_saglasnosti: '' }))
  })),
  templates
}));

handle(importDocumentTypes, ({ db, company, body }) => {
  let isBehind = false;
  for (const { group, name } of body.types) {
    const type = offered.find((known) => known.name === group)?.types.find((known) => known.name === name);
    if (!type) throw notFound(`"${name}" of the group "${group}"`);
    const groupId = findOrAddGroup(db, company.id, group);
    const known = db.one<Pick<DocumentSubgroup, 'id' | 'klasifikaciona_oznaka' | 'version'>>(
      'SELECT * FROM document_subgroups WHERE group_id = :groupId AND name = :name',
      { groupId, name }
    );
    if (!known) {
      const id = newId();
      db.insert('document_subgroups', { id, group_id: groupId, ...type });
      addToOpenBooks(db, company.id, id);
    } else if (!known.klasifikaciona_oznaka) {
      const { klasifikaciona_oznaka } = type;
      db.updateVersion('document_subgroups', known.id, known.version, { klasifikaciona_oznaka });
      isBehind = true;
    }
  }
  // Entries lack the codes, too.
  if (isBehind) syncOpenBooks(db, company.id);
});

function findOrAddGroup(db: Database, companyId: string, name: string) {
  const known = db.one<{ id: string }>(
    'SELECT id FROM document_groups WHERE company_id = :companyId AND name = :name AND NOT is_system',
    { companyId, name }
  );
  if (known) return known.id;
  const id = newId();
  db.insert('document_groups', { id, company_id: companyId, name });
  return id;
}

function readType(form: Omit<DocumentSubgroup, 'id' | 'group_id' | 'version'>) {
  const rule = retentionRule({
    kind: form.rok_cuvanja_tip,
    months: form.saving_duration,
    condition: form.rok_cuvanja_uslov
  });
  return {
    name: form.name,
    klasifikaciona_oznaka: form.klasifikaciona_oznaka,
    broj_saglasnosti: form.broj_saglasnosti,
    // A period of no months would let documents go at once.
    rok_cuvanja_tip: rule.kind === 'YEARS' && rule.months === 0 ? 'PERMANENT' : rule.kind,
    saving_duration: rule.months,
    rok_cuvanja_uslov: rule.condition
  };
}

/** A group that the company may change. */
function findOwnGroup(db: Database, companyId: string, id: string) {
  const group = db.one<Group>(
    'SELECT id, name, is_system FROM document_groups WHERE id = :id AND company_id = :companyId',
    { id, companyId }
  );
  if (!group) throw notFound('This group');
  if (group.is_system) throw new Refusal(403, 'SYSTEM_GROUP', `"${group.name}" belongs to the system`);
}

function findOwnType(db: Database, companyId: string, id: string) {
  const type = db.one<DocumentSubgroup>('SELECT * FROM document_subgroups WHERE id = :id', { id });
  if (!type) throw notFound('This type of document');
  findOwnGroup(db, companyId, type.group_id);
  return type;
}
