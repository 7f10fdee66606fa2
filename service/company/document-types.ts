import { v7 as newId } from 'uuid';
import { listDocumentTypes, type DocumentType } from '#contract/company.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { defaultDocumentGroups, type Retention } from './default-document-types.ts';

during('company.created', (db, { company_id, region }) => {
  // The default periods are those of Serbian law.
  if (region === 'rs') addDefaultDocumentTypes(db, company_id);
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

function addDefaultDocumentTypes(db: Database, companyId: string) {
  for (const [index, { name, isSystem = false, types }] of defaultDocumentGroups.entries()) {
    const groupId = newId();
    db.insert('document_groups', { id: groupId, company_id: companyId, name, is_system: isSystem });
    for (const [place, [typeName, retention]] of types.entries()) {
      db.insert('document_subgroups', {
        id: newId(),
        group_id: groupId,
        name: typeName,
        klasifikaciona_oznaka: `${twoDigits(index + 1)}-${twoDigits(place + 1)}`,
        ...retentionFields(retention)
      });
    }
  }
}

const twoDigits = (number: number) => String(number).padStart(2, '0');

function retentionFields(retention: Retention) {
  if (typeof retention === 'number') {
    return { rok_cuvanja_tip: 'YEARS', saving_duration: retention * 12, rok_cuvanja_uslov: '' };
  }
  return retention === 'for ever'
    ? { rok_cuvanja_tip: 'PERMANENT', saving_duration: 0, rok_cuvanja_uslov: '' }
    : { rok_cuvanja_tip: 'UNTIL_CONDITION', saving_duration: 0, rok_cuvanja_uslov: retention.until };
}
