import { v7 as newId } from 'uuid';
import type { DocumentKind } from '#contract/drive-search.ts';
import type { Database } from '../../core/database.ts';

type Found = [file: string, kind: DocumentKind, confidence: number, folder?: string];

/** Documents as they are recognised in mail that arrives; that of a new mailbox counts as old. */
const found: Found[] = [
  ['Faktura ŠT-131-26.pdf', 'bill', 0.75, 'Računi dobavljača'],
  ['Ponuda 2026-118, izmena 2.pdf', 'offer', 0.75, 'Ugovori'],
  ['Ponuda 2026-118.pdf', 'offer', 0.75, 'Ugovori'],
  ['skan0042.pdf', 'minutes', 0.25],
  ['Potvrda narudžbine 2026-077.pdf', 'certificate', 0.5],
  ['Izvod 118.pdf', 'bank_statement', 0.75, 'Izveštaji']
];

export function addSampleFiling(db: Database, user: { companyId: string; userId: string }) {
  const folderIdOf = (name: string) =>
    String(
      db.one<{ id: number }>('SELECT id FROM drive_nodes WHERE name = :name ORDER BY id LIMIT 1', { name })!
        .id
    );
  for (const [filename, kind, confidence, folder] of found) {
    const file = db.one<{
      id: string;
      inbox_id: string;
      sender: string;
      vendor: string;
      received_at: string;
    }>(
      `SELECT email_attachments.id, inbox_id, from_email AS sender, from_name AS vendor, sent_at AS received_at
       FROM email_attachments JOIN email_messages ON email_messages.id = message_id
       WHERE filename = :filename`,
      { filename }
    )!;
    db.insert('smart_inbox_items', {
      ...file,
      id: newId(),
      attachment_id: file.id,
      status: 'pending',
      doc_type: kind,
      confidence,
      suggested_folder_id: folder && folderIdOf(folder)
    });
  }
  const owner = { id: newId(), company_id: user.companyId };
  db.insert('smart_inbox_rules', {
    ...owner,
    user_id: user.userId,
    name: 'Računi za prevoz',
    match_type: 'vendor',
    match_value: 'Šumadija Transport',
    auto_file: true,
    priority: 10,
    is_active: true,
    target_folder_id: folderIdOf('Računi dobavljača')
  });
  db.insert('email_rules', {
    ...owner,
    created_by: user.userId,
    name: 'Ponude iz Vršca',
    description: '',
    conditions: JSON.stringify([
      { field: 'from', operator: 'contains', value: 'vrsacmetal.example' },
      { field: 'subject', operator: 'contains', value: 'ponuda' }
    ]),
    condition_logic: 'all',
    actions: JSON.stringify([{ type: 'apply_label', config: { label: 'Ponude' } }]),
    apply_to: 'incoming',
    inbox_ids: '[]',
    priority: 10,
    is_active: true,
    created_at: new Date().toISOString()
  });
}
