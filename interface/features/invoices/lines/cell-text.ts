import { formatNumber } from '#core/format.ts';

export const quantityText = (quantity: number) => formatNumber(quantity, { maximumFractionDigits: 6 });
