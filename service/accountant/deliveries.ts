import type { DeliveryDocType } from '#contract/accountant-delivery.ts';
import type { Language } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { companyLanguageOf } from '../core/language.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { defineLetters, type LetterState } from '../share/letters.ts';
import { removeUnread } from '../share/links.ts';
import { listRules, recipientsOf } from './store.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The accountant didn't get something, or may have got it: a person decides. */
    'delivery.failed': {
      companyId: string;
      /** Who didn't get it, or the documents that went to nobody. */
      subject: string;
      status: 'failed' | 'ambiguous';
    };
  }
}

/** One mail with links to documents, as the history lists it. */
export type DeliveryRow = LetterState & {
  id: string;
  company_id: string;
  rule_name: string;
  recipient: string;
  text: string;
  documents: string;
  created_at: string;
  sent_at: string | null;
};

export const documentsOf = ({ documents }: DeliveryRow) =>
  JSON.parse(documents) as { name: string; doc_type: DeliveryDocType; doc_id: string; link_id?: string }[];

export const mailTexts: Record<Language, { subject: string; hello: string }> = {
  sr: { subject: 'dokumenti za knjiženje', hello: 'U prilogu su linkovi ka dokumentima:' },
  en: { subject: 'documents for the books', hello: 'Here are the links to the documents:' },
  de: { subject: 'Belege für die Buchhaltung', hello: 'Hier sind die Links zu den Belegen:' },
  sl: { subject: 'dokumenti za knjiženje', hello: 'Tukaj so povezave do dokumentov:' }
};

/** Whether its documents still go there: its accountant may have left, or somebody has decided that one stays here. */
function isStillMeant(db: Database, { id, company_id: companyId, recipient }: DeliveryRow) {
  const isHim = (email: string) => email.toLowerCase() === recipient.toLowerCase();
  const rules = listRules(db, companyId).filter((rule) => recipientsOf(db, rule).some(isHim));
  const taken = db.one(
    `SELECT 1 FROM delivered_documents delivered WHERE delivery_id = :id AND NOT EXISTS (
       SELECT 1 FROM delivery_items items WHERE rule_id IN (SELECT value FROM json_each(:rules))
         AND items.status <> 'excluded'
         AND items.doc_type = delivered.doc_type AND items.doc_id = delivered.doc_id)`,
    { id, rules: JSON.stringify(rules.map((rule) => rule.id)) }
  );
  return !taken;
}

/** Hands over deliveries that wait. */
export const sendDeliveries = defineLetters('delivery', {
  find({ db }, id) {
    const delivery = db.one<DeliveryRow>("SELECT * FROM deliveries WHERE id = :id AND status = 'waiting'", {
      id
    });
    if (!delivery) return;
    if (!isStillMeant(db, delivery)) return 'withdrawn';
    const { company_id: companyId, recipient: email } = delivery;
    const company = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :companyId', {
      companyId
    })!;
    return {
      ...delivery,
      recipient: { name: '', email },
      subject: `${company.name}: ${mailTexts[companyLanguageOf(db, companyId)].subject}`,
      links: documentsOf(delivery).flatMap(({ link_id: link }) => link ?? [])
    };
  },
  settle(db, letters) {
    for (const { id, ...state } of letters) {
      const { status, reason } = state;
      const mayBeThere = status === 'sent' || status === 'ambiguous';
      db.update('deliveries', id, { ...state, sent_at: mayBeThere ? new Date().toISOString() : null });
      if (status !== 'failed' && status !== 'ambiguous') continue;
      const delivery = db.one<DeliveryRow>('SELECT * FROM deliveries WHERE id = :id', { id })!;
      const { company_id: companyId, recipient: subject } = delivery;
      const whyWithdrawn = () => (isStillMeant(db, delivery) ? 'LINKS_WITHDRAWN' : 'RECIPIENTS_CHANGED');
      if (status === 'failed')
        forgetDelivered(db, id, reason === 'withdrawn' ? whyWithdrawn() : 'MAIL_REFUSED');
      emit(db, 'delivery.failed', { companyId, subject, status });
    }
  }
});

/** Nobody has them, so they can be sent to this address again. */
function forgetDelivered(
  db: Database,
  deliveryId: string,
  reason: 'MAIL_REFUSED' | 'RECIPIENTS_CHANGED' | 'LINKS_WITHDRAWN'
) {
  db.run(
    `UPDATE delivery_items SET status = 'failed', reason = :reason WHERE status = 'sent' AND EXISTS (
       SELECT 1 FROM delivered_documents delivered WHERE delivery_id = :deliveryId
         AND delivered.recipient IN (SELECT value FROM json_each(delivery_items.recipients))
         AND delivered.company_id = delivery_items.company_id AND delivered.doc_type = delivery_items.doc_type
         AND delivered.doc_id = delivery_items.doc_id)`,
    { deliveryId, reason }
  );
  const links = db.all<{ id: string }>(
    'SELECT DISTINCT link_id AS id FROM delivered_documents WHERE delivery_id = :deliveryId AND link_id IS NOT NULL',
    { deliveryId }
  );
  db.run('DELETE FROM delivered_documents WHERE delivery_id = :deliveryId', { deliveryId });
  for (const { id } of links)
    if (!db.one('SELECT 1 FROM delivered_documents WHERE link_id = :id', { id })) removeUnread(db, id);
}

for (const [status, title] of [
  ['failed', 'notifications.events.deliveryFailed'],
  ['ambiguous', 'notifications.events.deliveryUnknown']
] as const) {
  notifyOn('delivery.failed', {
    type: 'delivery_failed',
    title,
    when: (delivery) => delivery.status === status,
    company: ({ companyId }) => companyId,
    receivers: ({ companyId }, db) => membersOf(db, companyId, { mayDo: ['settings-access'] }),
    groupKey: ({ subject }) => `delivery:${subject.slice(0, 100)}`,
    content: ({ subject }) => ({
      subtitle: subject,
      // What was refused waits to be sent again; the other is asked about where it was sent.
      data: {
        path: `/company/workflows?focus=accountant-delivery${status === 'ambiguous' ? '&view=history' : ''}`
      }
    })
  });
}
