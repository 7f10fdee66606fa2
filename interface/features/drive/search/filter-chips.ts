import { documentKinds, type DocumentKind } from '#contract/drive-search.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { formatDate, formatNumber } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';

const fieldLabels = {
  doc_type: 'aiSearch.field.docType',
  doc_date: 'aiSearch.field.docDate',
  due_date: 'aiSearch.field.dueDate',
  signing_date: 'aiSearch.field.signingDate',
  start_date: 'aiSearch.field.startDate',
  end_date: 'aiSearch.field.endDate',
  delivery_date: 'aiSearch.field.deliveryDate',
  amount: 'aiSearch.field.amount',
  net_total: 'aiSearch.field.netTotal',
  vat_total: 'aiSearch.field.vatTotal',
  total_value: 'aiSearch.field.totalValue',
  shipping: 'aiSearch.field.shipping',
  vendor: 'aiSearch.field.vendor',
  buyer: 'aiSearch.field.buyer',
  buyer_tax_id: 'aiSearch.field.buyerTaxId',
  seller_tax_id: 'aiSearch.field.sellerTaxId',
  currency: 'aiSearch.field.currency',
  category: 'aiSearch.field.category',
  invoice_number: 'aiSearch.field.invoiceNumber',
  contract_number: 'aiSearch.field.contractNumber',
  contract_type: 'aiSearch.field.contractType',
  parties: 'aiSearch.field.parties',
  tags: 'aiSearch.field.tags',
  discount: 'aiSearch.field.discount'
} satisfies Record<string, PlainMessageKey>;
export type AiFilterField = keyof typeof fieldLabels;

const amounts = ['amount', 'net_total', 'vat_total', 'total_value', 'shipping', 'discount'];
const isDay = (field: string) => field.endsWith('_date');
const isRange = (field: string) => isDay(field) || amounts.includes(field);

/** One condition of how a question was understood. Without a field it is a condition that nobody here can read. */
export type AiFilterChip = {
  field: AiFilterField | (string & {});
  op: '=' | 'in' | '!=' | '>' | '<' | '>=' | '<=' | 'range';
  value: string | string[];
};

function readCondition(condition: string): AiFilterChip | undefined {
  const text = condition
    .replace(/^\s*\(\s*/, '')
    .replace(/\s*\)\s*$/, '')
    .trim();
  const [, field = '', equal] = /^(\w+)\s*=\s*'([^']+)'$/.exec(text) ?? [];
  if (equal) return { field, op: '=', value: equal };
  const [, listed = '', list] = /^(\w+)\s+IN\s*\[(.*)\]$/i.exec(text) ?? [];
  if (list !== undefined)
    return {
      field: listed,
      op: 'in',
      value: [...list.matchAll(/'([^']*)'/g)].map(([, value = '']) => value)
    };
  const [, compared = '', op, quoted, bare = ''] =
    /^(\w+)\s*(>=|<=|!=|>|<)\s*(?:'([^']*)'|(.+))$/.exec(text) ?? [];
  return op ? { field: compared, op: op as AiFilterChip['op'], value: quoted ?? bare } : undefined;
}

/** Values may hold any word, so only what stands outside their quotes parts two conditions. */
function cutConditions(filter: string) {
  const conditions = [''];
  for (const piece of filter.split(/('[^']*'|\s+(?:AND|OR)\s+)/i)) {
    if (/^\s+(AND|OR)\s+$/i.test(piece)) conditions.push('');
    else conditions[conditions.length - 1] += piece;
  }
  return conditions.filter((condition) => condition.trim());
}

export function filterChips(filter = ''): AiFilterChip[] {
  const ranges = new Map<string, { from?: string; to?: string }>();
  const chips: AiFilterChip[] = [];
  for (const condition of cutConditions(filter)) {
    const chip = readCondition(condition) ?? { field: '', op: '=', value: condition };
    if (isRange(chip.field) && (chip.op === '>=' || chip.op === '<=')) {
      const value = showValue(chip.field, String(chip.value));
      ranges.set(chip.field, { ...ranges.get(chip.field), [chip.op === '>=' ? 'from' : 'to']: value });
    } else chips.push(chip);
  }
  return [
    ...[...ranges].map(([field, range]) => ({ field, op: 'range' as const, value: rangeText(range) })),
    ...chips
  ];
}

function rangeText({ from, to }: { from?: string; to?: string }) {
  if (from && to) return `${from} – ${to}`;
  return from
    ? translate('aiSearch.from', { values: { value: from } })
    : translate('aiSearch.to', { values: { value: to ?? '' } });
}

function showValue(field: string, value: string) {
  if (isDay(field)) return formatDate(value) || value;
  return amounts.includes(field) && Number.isFinite(Number(value)) ? formatNumber(Number(value)) : value;
}

export const fieldLabel = (field: string) =>
  Object.hasOwn(fieldLabels, field) ? translate(fieldLabels[field as AiFilterField]) : field;

export const kindLabel = (kind: string) =>
  documentKinds.includes(kind as DocumentKind) ? translate(`aiSearch.docType.${kind as DocumentKind}`) : kind;

export function chipText({ field, op, value }: AiFilterChip) {
  const isKind = field === 'doc_type' || field === 'contract_type';
  if (Array.isArray(value)) return (isKind ? value.map(kindLabel) : value).join(' · ');
  if (op === 'range') return value;
  if (isKind) return kindLabel(value);
  const shown = showValue(field, value);
  if (op === '!=') return `≠ ${shown}`;
  return op === '=' ? shown : `${op} ${shown}`;
}
