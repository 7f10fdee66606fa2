import { formatNumber } from '#core/format.ts';
import { unitName } from '#core/units.ts';

export const amountText = (amount: number) => formatNumber(amount, { maximumFractionDigits: 6 });

/** "1.240,5 kg". What is no number stays as it is. */
export function quantityText(quantity: string | number, unit: string) {
  const number = Number(quantity);
  const shown = Number.isFinite(number) ? amountText(number) : quantity;
  return `${shown} ${unitName(unit)}`.trim();
}
