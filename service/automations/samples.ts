import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { v7 as newId } from 'uuid';
import { planDelivery } from '../accountant/queue.ts';
import { agreement, findRule, usualDestination } from '../accountant/store.ts';
import { keepGoogleContacts } from '../email/google-contacts.ts';
import { findWorkflowRow, keepTargets } from './store.ts';

const contacts = [
  ['Advokat Vuk Lazić', 'vuk.lazic@advokat-lazic.example'],
  ['Osiguranje Lipa', 'ponude@lipa-osiguranje.example'],
  ['Ana Kovač', 'ana.kovac@bilansplus.rs'],
  ['Revizor Stefan Babić', 'stefan.babic@revizija.example']
] as const;

const googleContacts = [
  { name: 'Ivana Đurić', email: 'ivana.djuric@sajam-tehnike.example' },
  { name: 'Marko Vidić', email: 'marko.vidic@vidic-prevoz.example' },
  { name: 'Sanja Pavlović', email: 'sanja.pavlovic@komora.example' }
];

/** A company that shares some documents by itself, and sends the others to its accountant. */
export function addSampleAutomations(db: Database, companyId: string, userId: string, now: string) {
  const ids = contacts.map(([name, email]) => {
    db.insert('share_contacts', {
      company_id: companyId,
      name,
      email,
      search_text: foldText(`${name} ${email}`)
    });
    return db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!.id;
  });
  db.insert('google_contacts_accounts', {
    id: 'sample-google-contacts',
    company_id: companyId,
    user_id: userId,
    google_email: 'milica.saric@gmail.example'
  });
  keepGoogleContacts(db, 'sample-google-contacts', googleContacts, now);
  db.insert('share_groups', { company_id: companyId, name: 'Pravni poslovi' });
  const groupId = db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!.id;
  for (const id of [ids[0]!, ids[3]!])
    db.insert('share_group_members', { group_id: groupId, contact_id: id });

  const folder = db.one<{ id: number }>(
    `SELECT n.id FROM drive_nodes n JOIN drive_workspaces w ON w.id = n.workspace_id
     WHERE company_id = :companyId AND n.name = 'Ugovori' AND n.is_file = 0 LIMIT 1`,
    { companyId }
  );
  const rules = [
    {
      name: 'Ugovori za advokata',
      triggers: ['file_uploaded'],
      scope: { document_type_ids: [], folder_ids: folder ? [String(folder.id)] : [], invoice_types: [] },
      isActive: folder !== undefined,
      group: true
    },
    {
      name: 'Odobrene izlazne fakture',
      triggers: ['invoice_approved'],
      scope: { document_type_ids: [], folder_ids: [], invoice_types: [], invoice_direction: 'sales' },
      isActive: false,
      group: false
    }
  ];
  for (const { name, triggers, scope, isActive, group } of rules) {
    db.insert('share_workflows', {
      company_id: companyId,
      created_by: userId,
      name,
      trigger_types: JSON.stringify(triggers),
      scope: JSON.stringify(scope),
      allow_download: true,
      watermark: false,
      notify_internally: false,
      is_active: isActive,
      created_at: now
    });
    const { id } = db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!;
    if (group) db.insert('share_workflow_groups', { workflow_id: id, group_id: groupId });
    else db.insert('share_workflow_contacts', { workflow_id: id, contact_id: ids[3]! });
    keepTargets(db, findWorkflowRow(db, id)!);
  }
  addSampleDelivery(db, companyId, userId, now);
}

function addSampleDelivery(db: Database, companyId: string, userId: string, now: string) {
  const destination = JSON.stringify(usualDestination);
  db.insert('delivery_setup', { company_id: companyId, destination });
  const ruleId = newId();
  db.insert('delivery_rules', {
    id: ruleId,
    company_id: companyId,
    created_by: userId,
    name: 'Fakture i računi',
    source_kind: 'business_documents',
    doc_types: JSON.stringify(['purchase_invoice', 'sales_invoice', 'fiscal_receipt']),
    is_enabled: true,
    preferences_version: 1,
    destination,
    ...agreement(db, companyId)
  });
  const invoices = db.all<{ id: string; number: string; name: string; sales_type: string }>(
    `SELECT id, invoice_number AS number, client_firm_name AS name, sales_type FROM invoices
     WHERE company_id = :companyId AND status IN ('sent', 'received') ORDER BY created_at DESC LIMIT 9`,
    { companyId }
  );
  for (const [place, { id, number, name, sales_type: side }] of invoices.entries()) {
    db.insert('delivery_items', {
      id: newId(),
      company_id: companyId,
      rule_id: ruleId,
      name: `${number}, ${name}`,
      doc_type: `${side}_invoice`,
      doc_id: id,
      status: place < 5 ? 'needs_review' : 'ready',
      recipients: JSON.stringify(['ana.kovac@bilansplus.rs']),
      created_at: new Date(Date.parse(now) - place * 3_600_000).toISOString()
    });
  }
  planDelivery(db, findRule(db, ruleId)!, now);
}
