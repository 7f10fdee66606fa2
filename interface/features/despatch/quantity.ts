import { coreApi } from '#core/core-api.ts';
import { formatNumber } from '#core/format.ts';

export const amountText = (amount: number) => formatNumber(amount, { maximumFractionDigits: 6 });

/** "1.240,5 kg": the units' codes mean nothing to people. What is no number stays as it is. */
export function quantityText(quantity: string | number, unit: string) {
  const number = Number(quantity);
  const shown = Number.isFinite(number) ? amountText(number) : quantity;
  return `${shown} ${unitName(unit)}`.trim();
}

export const unitName = (unit: string) =>
  coreApi.getMeasureUnits().find(({ value }) => value === unit)?.label ?? unit;
