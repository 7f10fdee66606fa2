import {
  getFiscalReceipt,
  longestWarranty,
  setFiscalReceiptNote,
  setFiscalReceiptPurpose,
  setFiscalReceiptWarranty,
  type FiscalReceiptDetail,
  type ReceiptPurpose
} from '#contract/fiscal-receipts.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { codeOf, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { translate } from '#core/language.svelte.ts';
import { readTypedNumber } from '#core/typed-number.ts';
import { receiptChanges } from './changes.svelte.ts';

export type WarrantyForm = { isWarranty: boolean; years: string };

export const isWarrantyLength = (years: number | null | undefined) =>
  Number.isInteger(years) && years! >= 1 && years! <= longestWarranty;

/** One receipt in full, with what the user may say about it. */
export class ReceiptDetail {
  receipt = $state.raw<FiscalReceiptDetail>();
  /** While it is on its way to the service. */
  #chosenPurpose = $state<ReceiptPurpose>();
  readonly purpose = $derived.by(() => this.#chosenPurpose ?? this.receipt?.purpose);
  readonly #params: { receiptId: string };

  constructor(receiptId: string) {
    this.#params = { receiptId };
  }

  load = async (signal: AbortSignal) => {
    this.receipt = await apiClient.call(getFiscalReceipt, { params: this.#params, signal });
  };

  readonly warranty = new DialogForm<WarrantyForm>(
    { isWarranty: false, years: '' },
    {
      findFault: ({ isWarranty, years }) =>
        isWarranty && !isWarrantyLength(readTypedNumber(years))
          ? { field: 'years', text: 'fiscal.errors.years' }
          : undefined,
      send: async ({ isWarranty, years }) => {
        const known = readTypedNumber(years) ?? null;
        this.#take(
          await apiClient.call(setFiscalReceiptWarranty, {
            params: this.#params,
            body: { is_warranty: isWarranty, warranty_years: isWarrantyLength(known) ? known : null }
          })
        );
      },
      done: ({ isWarranty }) =>
        reportSuccess(translate(isWarranty ? 'fiscal.markedWarranty' : 'fiscal.unmarkedWarranty'))
    }
  );

  readonly note = new DialogForm<{ id: string; version?: number; note: string }>(
    { id: '', note: '' },
    {
      send: async ({ version, note }, operation_id) => {
        const body = { note, version, operation_id };
        try {
          return this.#take(await apiClient.call(setFiscalReceiptNote, { params: this.#params, body }));
        } catch (error) {
          // The user sees what a colleague has written before he writes over it.
          if (codeOf(error) === 'VERSION_CONFLICT') receiptChanges.tell();
          throw error;
        }
      },
      done: () => reportSuccess(translate('fiscal.noteSaved')),
      record: {
        read: async () => {
          const { id, version, note } = await apiClient.call(getFiscalReceipt, { params: this.#params });
          return { id, version, note };
        },
        labels: { note: 'fiscal.note' }
      }
    }
  );

  /** It stands as chosen at once, and as the service has it where that fails. */
  choosePurpose = async (purpose: ReceiptPurpose) => {
    this.#chosenPurpose = purpose;
    try {
      this.#take(
        await receiptChanges.send(() =>
          apiClient.call(setFiscalReceiptPurpose, { params: this.#params, body: { purpose } })
        )
      );
    } catch (error) {
      reportFailedDeed('fiscal.purposeError', error);
    } finally {
      if (this.#chosenPurpose === purpose) this.#chosenPurpose = undefined;
    }
  };

  #take(receipt: FiscalReceiptDetail) {
    this.receipt = receipt;
    receiptChanges.tell();
    return receipt;
  }
}
