import { isAxiosError } from 'axios';
import {
  getEmailMessageBody,
  getEmailThreadMessages,
  listEmailThreads,
  listSharedEmailThreads,
  moveEmailThread,
  saveEmailAttachment,
  setEmailThreadLabels,
  setEmailThreadRead
} from '#contract/email.ts';
import { listEmailDrafts } from '#contract/email-drafts.ts';
import { listEmailFolders, listEmailInboxes, type GmailSyncScope } from '#contract/email-inboxes.ts';
import { suggestEmailRule } from '#contract/email-rules.ts';
import type { Body, Query } from '#contract/endpoint.ts';
import { codeOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';

type Options = { signal?: AbortSignal };
type PageOf = Pick<Query<typeof listEmailThreads>, 'limit' | 'cursor' | 'q'>;

/** What the mailbox asks of the service. */
export const emailApi = {
  listInboxes: (options: Options = {}) => apiClient.call(listEmailInboxes, options),

  listFolders: (inboxId: string, options: Options = {}) =>
    apiClient.call(listEmailFolders, { params: { inboxId }, ...options }),

  listThreads: (inboxId: string, query: Query<typeof listEmailThreads>, options: Options = {}) =>
    apiClient.call(listEmailThreads, { query: { ...query, inbox_id: inboxId }, ...options }),

  /** Of all own inboxes. */
  listUnifiedThreads: (query: PageOf & { folder?: string }, options: Options = {}) =>
    apiClient.call(listEmailThreads, { query, ...options }),

  listSharedThreads: (query: PageOf, options: Options = {}) =>
    apiClient.call(listSharedEmailThreads, { query, ...options }),

  listDrafts: ({ inboxId }: { inboxId?: string }, options: Options = {}) =>
    apiClient.call(listEmailDrafts, { query: { inbox_id: inboxId }, ...options }),

  getThreadMessages: (threadId: string, options: Options = {}) =>
    apiClient.call(getEmailThreadMessages, { params: { threadId }, ...options }),

  getMessageBody: (messageId: string, options: Options = {}) =>
    apiClient
      .call(getEmailMessageBody, { params: { messageId }, skipErrorReportPrompt: true, ...options })
      .catch((error: unknown) => {
        throw new EmailApiError(error);
      }),

  setThreadRead: (threadId: string, read: boolean) =>
    apiClient.call(setEmailThreadRead, { params: { threadId }, body: { read } }),

  moveThread: (threadId: string, folder: Body<typeof moveEmailThread>['folder']) =>
    apiClient.call(moveEmailThread, { params: { threadId }, body: { folder } }),

  setThreadLabels: (threadId: string, labels: string[], known?: string[]) =>
    apiClient.call(setEmailThreadLabels, { params: { threadId }, body: { labels, known } }),

  saveAttachmentToDrive: (
    attachmentId: string,
    parentNodeId: string,
    messageId: string,
    operationId?: string
  ) =>
    apiClient.call(saveEmailAttachment, {
      params: { emailAttachmentId: attachmentId },
      body: { parent_node_id: parentNodeId, message_id: messageId, operation_id: operationId }
    }),

  suggestThreadWorkflow: (threadId: string) => apiClient.call(suggestEmailRule, { params: { threadId } })
};

/** A message's text didn't come. */
export class EmailApiError extends Error {
  readonly code: string;
  /** 0 when there was no answer. */
  readonly status: number;

  constructor(cause: unknown) {
    const response = isAxiosError<unknown>(cause) ? cause.response : undefined;
    super(wordsOf(response?.data) || 'Failed to load the email body', { cause });
    this.name = 'EmailApiError';
    this.code = codeOf(cause) || 'EMAIL_BODY_LOAD_FAILED';
    this.status = response?.status ?? 0;
  }
}

function wordsOf(answer: unknown) {
  if (typeof answer === 'string') return answer;
  const { message, error } = (answer ?? {}) as { message?: unknown; error?: unknown };
  return [message, error].find((text): text is string => typeof text === 'string' && text !== '');
}

const unknownOutcomes = ['draft_send_outcome_unknown', 'draft_send_unknown', 'smtp_delivery_outcome_unknown'];
const lower = (value: unknown) => (typeof value === 'string' ? value.toLowerCase() : value);

/** Whether a message may have been sent though nobody can say so: sent again, it could arrive twice. */
export function isSendOutcomeUnknown(result: unknown) {
  const { code, delivery_accepted, delivery_outcome, send_state, status } = (result ?? {}) as Record<
    string,
    unknown
  >;
  return (
    unknownOutcomes.includes(String(lower(code))) ||
    delivery_accepted === false ||
    lower(delivery_accepted) === 'unknown' ||
    lower(delivery_outcome || send_state || status) === 'unknown'
  );
}

type AskedScope = { mode?: unknown; label_ids?: unknown; labelIds?: unknown };

/** What of a Gmail mailbox is fetched, from what a form or an older record holds. */
export function normalizeGmailScope({ mode, label_ids, labelIds }: AskedScope = {}): GmailSyncScope {
  if (mode !== 'selected') return { mode: 'all', label_ids: [] };
  const given: unknown[] = [label_ids, labelIds].find(Array.isArray) ?? [];
  const ids = [...new Set(given.map((id) => String(id || '').trim()))].filter(Boolean);
  if (ids.length === 0) throw new Error('At least one Gmail category or label is required');
  return { mode, label_ids: ids };
}
