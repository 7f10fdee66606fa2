import { v7 as newId } from 'uuid';
import { listDocumentTypes, type DocumentType } from '#contract/company.ts';
import type { Language } from '#contract/shapes.ts';
import { defineStep, type Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import {
  defaultDocumentGroups,
  furtherDocumentGroups,
  unionDocumentTypes,
  unionGroupName,
  type Retention
} from './default-document-types.ts';

during('company.created', (db, { company_id, region, language }) => {
  if (region === 'rs') addDefaultDocumentTypes(db, company_id);
  else addUnionDocumentTypes(db, company_id, language);
});

// Without a type nothing can be archived, and so far these companies began with none.
defineStep('2027-01-02 archive: companies in the Union have types', (db) => {
  const companies = db.all<{ id: string; language: Language }>(
    "SELECT id, language FROM companies WHERE region = 'eu' AND id NOT IN (SELECT company_id FROM document_groups)"
  );
  for (const { id, language } of companies) addUnionDocumentTypes(db, id, language);
});

handle(listDocumentTypes, ({ db, company }) =>
  db.all<DocumentType>(
    `SELECT types.id, types.name, document_groups.name AS label, saving_duration AS save_duration,
       klasifikaciona_oznaka, broj_saglasnosti, rok_cuvanja_tip, rok_cuvanja_uslov
     FROM document_groups JOIN document_subgroups AS types ON types.group_id = document_groups.id
     WHERE company_id = :companyId ORDER BY document_groups.id, types.id`,
    { companyId: company.id }
  )
);

/** All that the system knows to file, with its rules. A group's place decides the codes of its types. */
export const documentCatalogue = [...defaultDocumentGroups, ...furtherDocumentGroups].map(
  ({ name, isSystem = false, types }, index) => ({
    name,
    isSystem,
    types: types.map(([typeName, retention], place) => ({
      name: typeName,
      klasifikaciona_oznaka: `${twoDigits(index + 1)}-${twoDigits(place + 1)}`,
      ...retentionFields(retention)
    }))
  })
);

function addDefaultDocumentTypes(db: Database, companyId: string) {
  for (const { name, isSystem, types } of documentCatalogue.slice(0, defaultDocumentGroups.length)) {
    const groupId = newId();
    db.insert('document_groups', { id: groupId, company_id: companyId, name, is_system: isSystem });
    for (const type of types) db.insert('document_subgroups', { id: newId(), group_id: groupId, ...type });
  }
}

function addUnionDocumentTypes(db: Database, companyId: string, language: Language) {
  const groupId = newId();
  db.insert('document_groups', { id: groupId, company_id: companyId, name: unionGroupName[language] });
  for (const [place, [names, retention]] of unionDocumentTypes.entries()) {
    db.insert('document_subgroups', {
      id: newId(),
      group_id: groupId,
      name: names[language],
      klasifikaciona_oznaka: `01-${twoDigits(place + 1)}`,
      ...retentionFields(retention)
    });
  }
}

function twoDigits(number: number) {
  return String(number).padStart(2, '0');
}

function retentionFields(
  retention: Retention
): Pick<DocumentType, 'rok_cuvanja_tip' | 'rok_cuvanja_uslov'> & { saving_duration: number } {
  if (typeof retention === 'number') {
    return { rok_cuvanja_tip: 'YEARS', saving_duration: retention * 12, rok_cuvanja_uslov: '' };
  }
  return retention === 'for ever'
    ? { rok_cuvanja_tip: 'PERMANENT', saving_duration: 0, rok_cuvanja_uslov: '' }
    : { rok_cuvanja_tip: 'UNTIL_CONDITION', saving_duration: 0, rok_cuvanja_uslov: retention.until };
}
