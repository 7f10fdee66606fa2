/** What a company spends its money on, as received invoices are sorted. */
export const expenseCategories = [
  'goods',
  'materials',
  'equipment',
  'maintenance',
  'transport',
  'fuel',
  'utilities',
  'telecom',
  'rent',
  'office',
  'professional_services',
  'marketing'
] as const;

export type ExpenseCategory = (typeof expenseCategories)[number];
