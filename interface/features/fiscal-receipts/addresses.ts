import { regionPath } from '#core/addresses.ts';

export const expenseAddresses = {
  receipts: () => regionPath('/company/fiscal-receipts'),
  warranties: () => regionPath('/company/fiscal-receipts/warranties'),
  spending: () => regionPath('/company/spending')
};
