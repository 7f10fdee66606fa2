import type { ApCaseDetail, ApDraft, ApException, RemediationKind } from '#contract/payables.ts';
import { coreApi } from '#core/core-api.ts';
import { failureText, isCancelled, reportFailure, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { accountsPayableApi } from './api.ts';
import { payableChanges } from './changes.svelte.ts';
import { apFailures } from './failures.ts';

export type CaseDeed = 'match' | 'submit' | 'confirm' | RemediationKind;

/** One invoice on its way into the accounts, and what the user does to carry it on. */
export class PayableCase {
  payable = $state.raw<ApCaseDetail>();
  draft = $state.raw<ApDraft>();
  error = $state('');
  busy = $state<CaseDeed>();
  /** Whether the user may carry the case on to its approval; who only approves sees the case, too. */
  readonly mayPrepare = $derived(coreApi.hasPermission('ap-cases-read'));
  readonly mayDecide = $derived(coreApi.hasPermission('ap-approvals-decide'));
  readonly isForbidden = $derived(!this.mayPrepare && !this.mayDecide);

  load = async (caseId: string, signal: AbortSignal) => {
    this.error = this.isForbidden ? translate('accountsPayable.errors.forbidden') : '';
    if (this.isForbidden) return;
    try {
      const [payable, draft] = await Promise.all([
        accountsPayableApi.payable(caseId, { signal }),
        accountsPayableApi.previewDraft(caseId, { signal })
      ]);
      // It was asked for before something was done here.
      if (this.payable?.id === payable.id && payable.version < this.payable.version) return;
      this.payable = payable;
      this.draft = draft;
    } catch (error) {
      if (!isCancelled(error)) this.error = failureText(error, apFailures);
    }
  };

  match = () =>
    this.#do('match', 'accountsPayable.case.matched', (payable) => accountsPayableApi.previewMatch(payable));
  submit = () =>
    this.#do('submit', 'accountsPayable.case.submitted', (payable) =>
      accountsPayableApi.submitApproval(payable)
    );
  confirm = () =>
    this.#do('confirm', 'accountsPayable.case.confirmed', (payable) =>
      accountsPayableApi.confirmDraft(payable, this.draft!)
    );
  remedy = (exception: ApException, kind: RemediationKind) =>
    this.#do(kind, 'accountsPayable.exceptions.remedied', () => accountsPayableApi.remedy(exception, kind));

  async #do(deed: CaseDeed, success: PlainMessageKey, work: (payable: ApCaseDetail) => Promise<unknown>) {
    const { payable } = this;
    if (!payable || this.busy) return;
    this.busy = deed;
    try {
      await work(payable);
      reportSuccess(translate(success));
      payableChanges.tell();
    } catch (error) {
      reportFailure(error, apFailures);
    }
    // Also after a failure: somebody else may have carried it on meanwhile.
    const [current, draft] = await Promise.all([
      accountsPayableApi.payable(payable.id),
      accountsPayableApi.previewDraft(payable.id)
    ]).catch(() => []);
    if (current && this.payable?.id === payable.id) {
      this.payable = current;
      this.draft = draft;
    }
    this.busy = undefined;
  }
}
