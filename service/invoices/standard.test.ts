import { expect, test } from 'vitest';
import type { InvoiceForm, NewInvoiceItem } from '#contract/invoices.ts';
import type { Region } from '#contract/shapes.ts';
import { countryCodes } from '#domain/countries.ts';
import { sealXml } from '../exchange/seal.ts';
import { useService } from '../core/service.double.ts';
import { xmlOf } from './documents.ts';
import { parseInvoiceXml, type XmlElement } from '#documents/invoices/parse-xml.ts';
import { prepareInvoice } from './prepare.ts';
import type { InvoiceRow } from './store.ts';
import { writeInvoiceXml } from './write-xml.ts';

const { db, service } = useService();

const childrenOf = (parent: XmlElement, name: string) =>
  parent.children.filter((child) => child.name === name);
const all = (root: XmlElement, name: string): XmlElement[] =>
  root.children.flatMap((child) => [...(child.name === name ? [child] : []), ...all(child, name)]);
const at = (parent: XmlElement | undefined, ...path: string[]) =>
  path.reduce<XmlElement | undefined>((found, name) => found && childrenOf(found, name)[0], parent)?.text ??
  '';
const cents = (text: string) => Math.round(Number(text || 0) * 100);
const sum = (elements: XmlElement[], ...path: string[]) =>
  elements.reduce((total, element) => total + cents(at(element, ...path)), 0);
/** Not those of the advances that it takes. */
const taxGroups = (root: XmlElement) =>
  childrenOf(root, 'TaxTotal').flatMap((total) => childrenOf(total, 'TaxSubtotal'));

/** The schema knows its elements in one order only. */
const orders: Record<string, string> = {
  Invoice:
    'UBLExtensions CustomizationID ID IssueDate DueDate InvoiceTypeCode Note DocumentCurrencyCode InvoicePeriod ' +
    'BillingReference DespatchDocumentReference ContractDocumentReference AccountingSupplierParty ' +
    'AccountingCustomerParty Delivery PaymentMeans AllowanceCharge TaxTotal LegalMonetaryTotal InvoiceLine',
  CreditNote:
    'UBLExtensions CustomizationID ID IssueDate CreditNoteTypeCode Note DocumentCurrencyCode InvoicePeriod ' +
    'BillingReference DespatchDocumentReference ContractDocumentReference AccountingSupplierParty ' +
    'AccountingCustomerParty Delivery PaymentMeans AllowanceCharge TaxTotal LegalMonetaryTotal CreditNoteLine',
  AllowanceCharge:
    'ChargeIndicator AllowanceChargeReasonCode MultiplierFactorNumeric Amount BaseAmount TaxCategory',
  TaxCategory: 'ID Percent TaxExemptionReasonCode TaxExemptionReason TaxScheme',
  Delivery: 'ActualDeliveryDate DeliveryLocation'
};
const isInOrder = ({ name, children }: XmlElement) => {
  const places = children.map((child) => (orders[name] ?? '').split(' ').indexOf(child.name));
  return places.every((place, index) => place >= 0 && place >= (places[index - 1] ?? 0));
};

/** By the names that the standard gives them. */
const rules: Record<string, (root: XmlElement, lines: XmlElement[]) => boolean> = {
  schema: (root) =>
    [root, ...Object.keys(orders).flatMap((name) => all(root, name))].every(isInOrder) &&
    childrenOf(root, 'UBLExtensions').length <= 1 &&
    all(root, 'ExtensionContent').every(({ children }) => children.length === 1),
  'BR-33, BR-42': (root) =>
    all(root, 'AllowanceCharge').every((discount) => at(discount, 'AllowanceChargeReasonCode') === '95'),
  'BR-61': (root) => at(root, 'PaymentMeans', 'PayeeFinancialAccount', 'ID') !== '',
  'BR-CL-23': (_root, lines) =>
    lines.every((line) =>
      /^(H87|C62|KGM|GRM|TNE|MTR|KMT|LTR|MT[KQ]|KMK|KWH|MIN|HUR|DAY|MON|ANN|SET|E48|X[A-Z]{2})$/.test(
        [...childrenOf(line, 'InvoicedQuantity'), ...childrenOf(line, 'CreditedQuantity')][0]!.attributes
          .unitCode!
      )
    ),
  'BR-CO-9': (root) =>
    all(root, 'PartyTaxScheme').every((party) => countryCodes.includes(at(party, 'CompanyID').slice(0, 2))),
  'BR-CO-10': (root, lines) =>
    sum([root], 'LegalMonetaryTotal', 'LineExtensionAmount') === sum(lines, 'LineExtensionAmount'),
  'BR-CO-13': (root) => {
    const [totals] = childrenOf(root, 'LegalMonetaryTotal');
    const discount = sum(childrenOf(root, 'AllowanceCharge'), 'Amount');
    return (
      cents(at(totals, 'LineExtensionAmount')) - discount === cents(at(totals, 'TaxExclusiveAmount')) &&
      cents(at(totals, 'AllowanceTotalAmount')) === discount
    );
  },
  'BR-CO-14, BR-CO-15, BR-CO-16': (root) => {
    const [totals] = childrenOf(root, 'LegalMonetaryTotal');
    const tax = sum(taxGroups(root), 'TaxAmount');
    const withTax = cents(at(totals, 'TaxInclusiveAmount'));
    return (
      cents(at(root, 'TaxTotal', 'TaxAmount')) === tax &&
      cents(at(totals, 'TaxExclusiveAmount')) + tax === withTax &&
      withTax - cents(at(totals, 'PrepaidAmount')) === cents(at(totals, 'PayableAmount'))
    );
  },
  'BR-CO-25': (root) =>
    root.name === 'CreditNote' ||
    cents(at(root, 'LegalMonetaryTotal', 'PayableAmount')) <= 0 ||
    at(root, 'DueDate') !== ''
};

const categoryOf = (tax: XmlElement | undefined) => `${at(tax, 'ID')} ${Number(at(tax, 'Percent'))}`;
/** At home the national exchange has its own categories and reasons. */
const rulesAbroad: typeof rules = {
  'BR-S-1, BR-G-1, BR-IC-1, BR-Z-1': (root, lines) => {
    const groups = taxGroups(root).map((group) => categoryOf(childrenOf(group, 'TaxCategory')[0]));
    const used = lines.map((line) => categoryOf(all(line, 'ClassifiedTaxCategory')[0]));
    return JSON.stringify(groups.sort()) === JSON.stringify([...new Set(used)].sort());
  },
  'BR-Z-10, BR-G-10, BR-IC-10, BR-CL-22': (root) =>
    taxGroups(root).every((group) => {
      const reasons: Record<string, string> = { S: '', Z: '', G: 'VATEX-EU-G', K: 'VATEX-EU-IC' };
      return reasons[at(group, 'TaxCategory', 'ID')] === at(group, 'TaxCategory', 'TaxExemptionReasonCode');
    }),
  'BR-IC-11, BR-IC-12': (root) =>
    !all(root, 'TaxCategory').some((tax) => at(tax, 'ID') === 'K') ||
    (at(root, 'Delivery', 'ActualDeliveryDate') !== '' &&
      at(root, 'Delivery', 'DeliveryLocation', 'Address', 'Country', 'IdentificationCode') !== '')
};

function brokenRules(xml: string, isDomestic: boolean) {
  const root = parseInvoiceXml(xml)!;
  const lines = childrenOf(root, `${root.name}Line`);
  return Object.entries({ ...rules, ...(!isDomestic && rulesAbroad) })
    .filter(([, holds]) => !holds(root, lines))
    .map(([name]) => name);
}

test('what the companies have issued keeps to the standard', async () => {
  const rows = db().all<InvoiceRow & { region: Region }>(
    `SELECT invoices.*, region FROM invoices JOIN companies ON companies.id = company_id
     WHERE sales_type = 'sales' AND status <> 'draft' AND invoices.type <> 'p380'`
  );
  const broken: string[] = [];
  for (const row of rows) {
    const xml = await xmlOf(service(), { region: row.region } as Parameters<typeof xmlOf>[1], row);
    for (const rule of brokenRules(String(xml), row.region === 'rs' && !row.is_foreign))
      broken.push(`${row.type} ${row.invoice_number}: ${rule}`);
  }
  expect(broken).toEqual([]);
  expect(new Set(rows.map(({ type }) => type)).size).toBe(4);
  expect(rows.some(({ is_foreign }) => is_foreign)).toBe(true);
});

const buyers = {
  abroad: { client_country: 'BA', client_pib: '4201234560008' },
  'within the Union': { client_country: 'AT', client_pib: 'ATU61847205' },
  'in the own country': { client_country: 'SI', client_pib: 'SI47120398' }
};
test.each(Object.entries(buyers))('so does an invoice to a buyer %s', async (_where, buyer) => {
  const form: InvoiceForm = {
    type: 'f380',
    invoice_number: '7/26',
    invoice_date: '2026-03-02',
    promet_date: '2026-03-01',
    invoice_due_date: '2026-04-01',
    currency: 'EUR',
    client_firm_name: 'Karawanken',
    average_discount: 5,
    tax_exemption_reason: 'PDV-RS-24-1-2',
    ...buyer
  };
  const item = { name: 'Pumpa', jm_price: 19.99, quantity: 3, jm: 'komad', tax_category: 'Z', tax: '0' };
  const items: NewInvoiceItem[] = [
    { ...item, discount_pct: 10 },
    { ...item, jm: 'Rolle', tax_category: 'O' },
    { ...item, jm: 'H87', tax_category: 'S20', tax: '20', allowance_charge_amount: 5 }
  ];
  const seller = {
    name: 'Triglav',
    pib: 'SI81234567',
    mb: '',
    address: '',
    city: '',
    zip: '',
    country: 'SI',
    email: '',
    account_number: 'SI56 0201 0001 2345 678'
  };
  const xml = writeInvoiceXml(prepareInvoice({ region: 'eu' }, form, items), seller, false);
  expect(brokenRules(await sealXml(db(), xml), false)).toEqual([]);
});
