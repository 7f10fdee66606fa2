import { isAxiosError } from 'axios';
import type { InventoryItem, MissingStock, StockMovement } from '#contract/inventory.ts';
import { failureReason, type FailureTexts } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { writeQuantity } from '#core/units.ts';

export function statusOf({ tracked, low_stock }: Pick<InventoryItem, 'tracked' | 'low_stock'>) {
  if (!tracked) return translate('inventoryPage.statusUntracked');
  return translate(low_stock ? 'inventoryPage.statusLow' : 'inventoryPage.statusGood');
}

/** Why the stock has changed. */
export function reasonOf({ note, invoice_number: number, source }: StockMovement) {
  if (number) return translate('inventoryPage.invoiceReference', { values: { number } });
  return note || translate(`inventoryPage.sources.${source}`);
}

const failures = {
  SKU_TAKEN: 'inventoryPage.errors.skuTaken',
  WAREHOUSE_CODE_TAKEN: 'inventoryPage.errors.codeTaken',
  NOT_TRACKED: 'inventoryPage.errors.notTracked',
  STOCK_KEPT_ELSEWHERE: 'inventoryPage.errors.keptElsewhere'
} satisfies FailureTexts;

/** Names what there is too little of, else says why in the usual way. */
export function stockFailure(error: unknown) {
  const answer = isAxiosError<{ items?: MissingStock[] } | undefined>(error)
    ? error.response?.data
    : undefined;
  if (!answer?.items?.length) return failureReason(error, failures);
  return answer.items
    .map(({ name, sku, available, unit }) =>
      translate('inventoryPage.errors.available', {
        values: { name: name || sku, available: writeQuantity(available, unit) }
      })
    )
    .join('; ');
}
