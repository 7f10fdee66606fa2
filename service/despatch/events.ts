/** What other features can hear of a company's dispatch and receipt advice. `userId` is who did it, if he works here. */
type DespatchEvent = { companyId: string; adviceId: string };

declare module '../core/events.ts' {
  interface EventMap {
    /** Another company's goods are announced. */
    'despatch.received': DespatchEvent;
    /** The partner has confirmed that the goods arrived. */
    'despatch.delivered': DespatchEvent;
    /** The partner's receipt advice has come. */
    'receipt.received': DespatchEvent;
    'receipt.accepted': DespatchEvent;
    'receipt.rejected': DespatchEvent;
    /** The sender has cancelled what was on its way. */
    'despatch.cancelled': DespatchEvent;
  }
}

export const despatchNews = [
  'despatch.received',
  'despatch.delivered',
  'receipt.received',
  'receipt.accepted',
  'receipt.rejected',
  'despatch.cancelled'
] as const;
export type DespatchNews = (typeof despatchNews)[number];
