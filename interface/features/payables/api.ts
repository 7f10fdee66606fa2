import {
  confirmPayableDraft,
  getPayableCase,
  getPayableEvidence,
  getPayableException,
  getPayablesReadiness,
  listPayableApprovals,
  listPayableCases,
  listPayableExceptions,
  previewPayableDraft,
  previewPayableMatch,
  remedyPayableException,
  submitPayableApproval,
  type ApCase,
  type ApDraft,
  type ApException,
  type PayableState,
  type RemediationKind
} from '#contract/payables.ts';
import { apiClient } from '#core/http.ts';
import { named } from './failures.ts';
import { Wishes } from './operation-id.ts';

type Options = { signal?: AbortSignal };
type Part = { offset?: number };
const wishes = new Wishes();

/** All that the pages ask of payables. Failures come as an `ApFailure`. */
export const accountsPayableApi = {
  readiness: (options?: Options) => named(apiClient.call(getPayablesReadiness, options)),
  cases: (query: Part & { state?: PayableState; mine?: boolean; q?: string }, options?: Options) =>
    named(apiClient.call(listPayableCases, { query, ...options })),
  approvals: (query: Part, options?: Options) =>
    named(apiClient.call(listPayableApprovals, { query, ...options })),
  exceptions: (query: Part, options?: Options) =>
    named(apiClient.call(listPayableExceptions, { query, ...options })),

  exception: (exceptionId: string, options?: Options) =>
    named(apiClient.call(getPayableException, { params: { exceptionId }, ...options })),
  remedy: ({ id }: Pick<ApException, 'id'>, kind: RemediationKind) =>
    wishes.send(`${kind} ${id}`, (operation_id) =>
      named(
        apiClient.call(remedyPayableException, { params: { exceptionId: id }, body: { kind, operation_id } })
      )
    ),

  payable: (caseId: string, options?: Options) =>
    named(apiClient.call(getPayableCase, { params: { caseId }, ...options })),
  previewMatch: ({ id }: Pick<ApCase, 'id'>) =>
    named(apiClient.call(previewPayableMatch, { params: { caseId: id } })),
  submitApproval: ({ id, version }: Pick<ApCase, 'id' | 'version'>) =>
    wishes.send(`submit ${id} ${version}`, (operation_id) =>
      named(
        apiClient.call(submitPayableApproval, { params: { caseId: id }, body: { version, operation_id } })
      )
    ),
  previewDraft: (caseId: string, options?: Options) =>
    named(apiClient.call(previewPayableDraft, { params: { caseId }, ...options })),
  confirmDraft: ({ id, version }: Pick<ApCase, 'id' | 'version'>, { fingerprint }: ApDraft) =>
    wishes.send(`confirm ${id} ${version} ${fingerprint}`, (operation_id) =>
      named(
        apiClient.call(confirmPayableDraft, {
          params: { caseId: id },
          body: { version, operation_id, fingerprint }
        })
      )
    ),

  evidence: (caseId: string, options?: Options) =>
    named(apiClient.call(getPayableEvidence, { params: { caseId }, ...options }))
};
