import { despatchDeeds, waitsForDecision, type DespatchDeed } from '#domain/despatch.ts';
import type { DespatchAdvice } from '#contract/despatch-advices.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { despatchChanges } from '../changes.svelte.ts';

export type Reporters = [onError: typeof reportError, onSuccess: typeof reportSuccess];

/** What is being done to one document: a form that was opened, and its request while it is on its way. */
export class PendingDeed {
  name = $state<DespatchDeed>();
  isBusy = $state(false);

  ask(name: DespatchDeed) {
    this.name = name;
  }

  /** The deed whose form was just left: the keyboard goes on from its button. */
  #left?: DespatchDeed;

  leave = () => {
    this.#left = this.name;
    this.name = undefined;
  };

  giveFocusBack = (buttons: HTMLElement) => {
    if (!this.#left) return;
    const button = buttons.querySelector<HTMLElement>(`[data-deed=${this.#left}], .more button`);
    this.#left = undefined;
    button?.focus();
  };

  /** A refusal leaves the form as it is, for another try. */
  async run(request: (...reporters: Reporters) => { success: boolean } | Promise<{ success: boolean }>) {
    if (this.isBusy) return;
    this.isBusy = true;
    try {
      const isDone = Promise.resolve(request(reportError, reportSuccess)).then(({ success }) => success);
      if (!(await whileSaving(isDone, { besidePages: true }))) return;
      this.leave();
      despatchChanges.tell();
    } finally {
      this.isBusy = false;
    }
  }
}

function standingOf(advice: DespatchAdvice) {
  const { doc_kind = 'DESPATCH', direction = 'IN', status = '' } = advice;
  return { ...advice, doc_kind, direction, status };
}

/** What the company may do with the document now; nothing with what isn't at the exchange. */
export const deedsOf = (advice: DespatchAdvice) =>
  advice.api_document_id ? despatchDeeds(standingOf(advice)) : [];

/** The buyer's receipt advice, while the company has to decide on it. */
export const receiptToDecide = (advice: DespatchAdvice) =>
  waitsForDecision(standingOf(advice)) ? advice.receipt_id : undefined;
