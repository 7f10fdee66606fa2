import { formatNumber } from '#core/format.ts';

export const priceText = (price: number) =>
  formatNumber(price, { minimumFractionDigits: 2, maximumFractionDigits: 6 });
export const quantityText = (quantity: number) => formatNumber(quantity, { maximumFractionDigits: 6 });
