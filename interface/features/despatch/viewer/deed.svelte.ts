import { despatchDeeds, type DespatchDeed } from '#domain/despatch.ts';
import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { despatchChanges } from '../changes.svelte.ts';

type Reporters = [onError: typeof reportError, onSuccess: typeof reportSuccess];

/** What is being done to one document: a form that was opened, and its request while it is on its way. */
export class PendingDeed {
  name = $state<DespatchDeed>();
  isBusy = $state(false);

  ask(name: DespatchDeed) {
    this.name = name;
  }

  leave = () => (this.name = undefined);

  /** A refusal leaves the form as it is, for another try. */
  async run(request: (...reporters: Reporters) => { success: boolean } | Promise<{ success: boolean }>) {
    if (this.isBusy) return;
    this.isBusy = true;
    try {
      const { success } = await request(reportError, reportSuccess);
      if (!success) return;
      this.leave();
      despatchChanges.tell();
    } finally {
      this.isBusy = false;
    }
  }
}

/** What the company may do with the document now; nothing with what isn't at the exchange. */
export function deedsOf(advice: DespatchAdvice) {
  const { doc_kind: doc_kind = 'DESPATCH', direction = 'IN', status = '' } = advice;
  return advice.api_document_id ? despatchDeeds({ ...advice, doc_kind, direction, status }) : [];
}
