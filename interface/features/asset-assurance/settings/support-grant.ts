import type { getSupportAccess, SupportAccessGrant } from '#contract/assurance-settings.ts';
import type { Answer } from '#contract/endpoint.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { assetAssuranceClient } from '../client.ts';

export type SupportAccess = Answer<typeof getSupportAccess>;

type GrantForm = {
  support_user_id: string;
  /** As it is typed. */
  hours: string;
  ticket_reference: string;
  reason: string;
  content_access: boolean;
  export_access: boolean;
};
export const emptyGrant: GrantForm = {
  support_user_id: '',
  hours: '4',
  ticket_reference: '',
  reason: '',
  content_access: false,
  export_access: false
};

export const usualHours = 24;
const leastReason = 10;
const hoursIn = (text: string) => (text.trim() ? Number(text.trim().replace(',', '.')) : NaN);

/** What a grant lacks before it can be given. */
export function findGrantFault({ support_user_id: person, hours, reason }: GrantForm, mostHours: number) {
  if (!person) return 'support_user_id';
  // Nothing and words are no number, and so within no limits.
  if (!(hoursIn(hours) >= 1 && hoursIn(hours) <= (mostHours || usualHours))) return 'hours';
  if (reason.trim().length < leastReason) return 'reason';
}

const texts = {
  support_user_id: 'assetAssurance.supportAccess.grant.personMissing',
  hours: 'assetAssurance.supportAccess.grant.hoursWrong',
  reason: 'assetAssurance.supportAccess.grant.reasonShort'
} as const;

/** The form by which a member of the support staff is let in for some hours. */
export function grantForm(
  portfolioId: string,
  { mostHours, onchanged }: { mostHours: () => number; onchanged: () => void }
) {
  /** Sent again after a lost answer, a grant must end when the first one does. */
  let sent = { key: '', end: '' };
  return new DialogForm<GrantForm>(emptyGrant, {
    findFault: (form) => {
      const field = findGrantFault(form, mostHours());
      return field && { field, text: texts[field] };
    },
    send: async (form, operationId) => {
      const key = `${operationId} ${form.hours}`;
      if (sent.key !== key)
        sent = { key, end: new Date(Date.now() + hoursIn(form.hours) * 3_600_000).toISOString() };
      try {
        await assetAssuranceClient.createSupportAccess(
          portfolioId,
          {
            support_user_id: form.support_user_id,
            content_access: form.content_access,
            export_access: form.content_access && form.export_access,
            reason: form.reason.trim(),
            ticket_reference: form.ticket_reference.trim() || `request-${operationId}`,
            expires_at: sent.end
          },
          operationId
        );
      } catch (error) {
        // The grant that is in the way may be this very one, whose answer got lost: the register shows it.
        onchanged();
        throw error;
      }
    },
    failures: {
      GRANT_EXISTS: 'assetAssurance.supportAccess.grant.conflict',
      INVALID_DURATION: 'assetAssurance.supportAccess.grant.hoursWrong',
      REASON_REQUIRED: 'assetAssurance.supportAccess.grant.reasonShort'
    },
    done: onchanged
  });
}

/** A number that nobody typed tells nothing. */
export const ticketOf = ({ ticket_reference: ticket }: SupportAccessGrant) =>
  ticket.startsWith('request-') ? '' : ticket;
