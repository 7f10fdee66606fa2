import { expect, test } from 'vitest';
import { chipText, fieldLabel, filterChips } from './filter-chips.ts';

const read = (filter: string) =>
  filterChips(filter).map((chip) => `${chip.field && `${fieldLabel(chip.field)}: `}${chipText(chip)}`);

test.each([
  [
    'a list of kinds, in parentheses',
    "(doc_type IN ['invoice', 'bill'])",
    ['aiSearch.field.docType: aiSearch.docType.invoice · aiSearch.docType.bill']
  ],
  [
    'two bounds as one range, before all others',
    "currency != 'EUR' AND amount >= 1000 AND amount <= 5000",
    ['aiSearch.field.amount: 1.000 – 5.000', 'aiSearch.field.currency: ≠ EUR']
  ],
  ['a strict bound by itself', "amount > '1000'", ['aiSearch.field.amount: > 1.000']],
  ['a day as it is written here', "due_date < '2026-05-28'", ['aiSearch.field.dueDate: < 28.05.2026.']],
  [
    'a value that holds the joining word',
    "vendor = 'Sever AND Jug'",
    ['aiSearch.field.vendor: Sever AND Jug']
  ],
  [
    'what nobody can read, as it stands',
    "vendor = Sever AND tags = 'a'",
    ['vendor = Sever', 'aiSearch.field.tags: a']
  ],
  ['a field without a name', "color = 'red'", ['color: red']],
  ['nothing', '', []]
])('shows %s', (_what, filter, chips) => {
  expect(read(filter)).toEqual(chips);
});
