import type { EventMap } from '../core/events.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import { despatchNews, type DespatchNews } from './events.ts';
import type { AdviceRow } from './store.ts';

const titles: Record<DespatchNews, string> = {
  'despatch.received': 'despatch.notices.received',
  'despatch.delivered': 'despatch.notices.delivered',
  'despatch.cancelled': 'despatch.notices.cancelled',
  'receipt.received': 'despatch.notices.receiptReceived',
  'receipt.accepted': 'despatch.notices.receiptAccepted',
  'receipt.rejected': 'despatch.notices.receiptRejected'
};

for (const event of despatchNews) {
  notifyOn<DespatchNews>(event, {
    type: event.replace('.', '_'),
    category: 'invoices',
    title: titles[event],
    company: ({ companyId }) => companyId,
    receivers: ({ companyId }, db) => membersOf(db, companyId),
    groupKey: ({ adviceId }) => `despatch:${adviceId}`,
    content: ({ adviceId }: EventMap[DespatchNews], db) => {
      const advice = db.one<AdviceRow>('SELECT * FROM despatch_advices WHERE id = :adviceId', { adviceId })!;
      const list = advice.doc_kind === 'RECEIPT' ? 'prijemnice' : 'otpremnice';
      return {
        subtitle: [advice.number, advice.partner_name].filter(Boolean).join(' · '),
        resource_type: 'despatch_advice',
        resource_id: advice.id,
        data: { path: `/company/${list}/${advice.direction}?adviceId=${advice.id}` }
      };
    }
  });
}
