import type { InvoiceDraftData, InvoiceForm, InvoiceItem, Seller } from '#contract/invoices.ts';
import { prepaidOf } from '#domain/advances.ts';
import { computeTotals, joinTaxGroups, roundingOf, type TaxGroup } from '#domain/invoice-lines.ts';
import { invoiceTypeOf } from '#domain/invoice-types.ts';
import { exact, isAbove, minus, moneyText, sumOf, times, toNumber, type Amount } from '#domain/money.ts';
import type { Participant } from '#domain/peppol.ts';
import { exemptionAbroad, isRateOf } from '#domain/tax.ts';
import { normalizeUnitCode } from '#domain/units.ts';
import { exchangeUnits } from '../reference/units.ts';

type Content = string | number | Element[] | undefined;
type Element = string | false | undefined;

const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
// Control characters have no place in XML, whatever a form may have let in.
// eslint-disable-next-line no-control-regex
const forbidden = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g;
const escape = (text: string) =>
  text.replace(forbidden, '').replace(/[&<>"]/g, (sign) => signs[sign] ?? sign);

/** An element with its content; none at all where there is nothing to say. */
function element(name: string, content: Content, attributes: Record<string, string> = {}): Element {
  const inner = Array.isArray(content)
    ? content.filter(Boolean).join('')
    : escape(String(content ?? '').trim());
  if (!inner) return;
  const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${escape(value)}"`);
  return `<${name}${written.join('')}>${inner}</${name}>`;
}

/** Why a delivery isn't taxed, with the standard's category for that. */
type Exemption = { category: string; code?: string; text?: string };

/** What the Peppol network wants beyond the standard (BIS Billing 3.0): who sends to whom, and by which process. */
type Peppol = { sender: Participant; receiver: Participant };
const peppolRules = 'urn:cen.eu:en16931:2017#compliant#urn:fdc:peppol.eu:2017:poacc:billing:3.0';
export const peppolProcess = 'urn:fdc:peppol.eu:2017:poacc:billing:01:1.0';

/**
 * The invoice in the form in which Europe's exchanges carry it: UBL 2.1 after EN 16931. The national exchange has codes
 * of its own for taxes; abroad only the standard's are known.
 */
export function writeInvoiceXml(
  draft: InvoiceDraftData,
  seller: Seller,
  isDomestic: boolean,
  peppol?: Peppol
) {
  const { invoice } = draft;
  const buyer = buyerParty(invoice, seller.country);
  const exemption: Exemption = isDomestic
    ? { category: '', code: invoice.tax_exemption_reason }
    : writtenAbroad(exemptionAbroad(seller, buyer), invoice.tax_exemption_reason);
  const categoryAbroad = (rate: Amount) => (isRateOf('S', rate) ? 'S' : exemption.category);
  const items = isDomestic
    ? draft.items
    : draft.items.map((item) => ({
        ...item,
        jm: unitAbroad(item.jm),
        tax_category: categoryAbroad(item.tax)
      }));
  const type = invoiceTypeOf(invoice.type);
  const isCreditNote = type === '381';
  const root = isCreditNote ? 'CreditNote' : 'Invoice';
  const amount = (name: string, value: Amount) =>
    element(name, moneyText(value), { currencyID: invoice.currency });
  const { stated } = draft;
  const abroad = (group: TaxGroup) => ({ ...group, category: categoryAbroad(group.rate) });
  const totals = stated
    ? { ...stated, groups: isDomestic ? stated.groups : joinTaxGroups(stated.groups.map(abroad)) }
    : computeTotals(items, {
        isDomestic,
        averageDiscount: invoice.is_foreign ? invoice.average_discount : undefined
      });

  const body = [
    !peppol && takenAdvances(),
    element('cbc:CustomizationID', peppol ? peppolRules : 'urn:cen.eu:en16931:2017'),
    peppol && element('cbc:ProfileID', peppolProcess),
    element('cbc:ID', invoice.invoice_number || '-'),
    element('cbc:IssueDate', invoice.invoice_date),
    !isCreditNote && element('cbc:DueDate', invoice.invoice_due_date),
    element(`cbc:${root}TypeCode`, type.replace('p', '')),
    element('cbc:Note', invoice.note),
    element('cbc:DocumentCurrencyCode', invoice.currency),
    // Nobody can be made to have a reference; "NA" is how the network says that there is none.
    peppol && element('cbc:BuyerReference', invoice.broj_ugovora?.trim() || 'NA'),
    element('cac:InvoicePeriod', [
      element('cbc:StartDate', invoice.period_from),
      element('cbc:EndDate', invoice.period_to),
      element('cbc:DescriptionCode', invoice.nastanak_pdv)
    ]),
    ...earlierInvoices(invoice).map((source) =>
      element('cac:BillingReference', [
        element('cac:InvoiceDocumentReference', [
          element('cbc:ID', source.invoice_number),
          element('cbc:IssueDate', source.invoice_date)
        ])
      ])
    ),
    ...(invoice.despatch_advices ?? []).map((advice) =>
      element('cac:DespatchDocumentReference', [element('cbc:ID', advice.number || advice.id)])
    ),
    element('cac:ContractDocumentReference', [element('cbc:ID', invoice.broj_ugovora)]),
    element('cac:AccountingSupplierParty', [party(seller, peppol?.sender)]),
    element('cac:AccountingCustomerParty', [party(buyer, peppol?.receiver)]),
    element('cac:Delivery', [
      element('cbc:ActualDeliveryDate', invoice.promet_date),
      exemption.category === 'K' &&
        element('cac:DeliveryLocation', [element('cac:Address', [countryElement(buyer.country)])])
    ]),
    element('cac:PaymentMeans', [
      element('cbc:PaymentMeansCode', invoice.payment_means_code || '30'),
      element('cac:PayeeFinancialAccount', [element('cbc:ID', seller.account_number)])
    ]),
    ...discountOfAll(),
    taxTotal(totals.groups, totals.pdv),
    monetaryTotal(),
    ...items.map((item, index) => line(item, index))
  ];
  const namespaces = {
    xmlns: `urn:oasis:names:specification:ubl:schema:xsd:${root}-2`,
    'xmlns:cac': 'urn:oasis:names:specification:ubl:schema:xsd:CommonAggregateComponents-2',
    'xmlns:cbc': 'urn:oasis:names:specification:ubl:schema:xsd:CommonBasicComponents-2'
  };
  return `<?xml version="1.0" encoding="UTF-8"?>\n${element(root, body, namespaces) as string}`;

  function taxTotal(groups: TaxGroup[], whole = sumOf(groups.map(({ tax }) => tax))) {
    return element('cac:TaxTotal', [
      amount('cbc:TaxAmount', whole),
      ...groups.map((group) =>
        element('cac:TaxSubtotal', [
          amount('cbc:TaxableAmount', group.base),
          amount('cbc:TaxAmount', group.tax),
          taxCategory('cac:TaxCategory', group, exemption)
        ])
      )
    ]);
  }

  /**
   * The tax of each advance, and what is left to be taxed. Only Serbia has words for that, and its exchange asks for it;
   * others pass over what they don't know, but the Peppol network wants none of it.
   */
  function takenAdvances() {
    const taken = (invoice.applied_advances ?? []).map(
      ({ invoice_number: number, total, price = 0, tax = 0, tax_category: category = '' }) => ({
        number,
        category: isDomestic ? category : categoryAbroad(tax),
        rate: toNumber(exact(tax)),
        base: price,
        tax: sumOf([total, -price])
      })
    );
    if (taken.length === 0) return;
    const takenOff = taken.map(({ category, rate, base, tax }) => ({
      category,
      rate,
      base: -base,
      tax: -tax
    }));
    const left = joinTaxGroups([...totals.groups, ...takenOff]);
    const payable = sumOf(left.flatMap(({ base, tax }) => [base, tax]));
    const extension = element(
      'sbt:SrbDtExt',
      [
        ...taken.map(({ number, ...group }) =>
          element('sbt:InvoicedPrepaymentAmount', [element('cbc:ID', number), taxTotal([group])])
        ),
        element('sbt:ReducedTotals', [
          taxTotal(left),
          element('cac:LegalMonetaryTotal', [
            amount('cbc:TaxExclusiveAmount', sumOf(left.map(({ base }) => base))),
            amount('cbc:TaxInclusiveAmount', payable),
            amount('cbc:PayableAmount', payable)
          ])
        ])
      ],
      { 'xmlns:sbt': 'http://mfin.gov.rs/srbdt/srbdtext' }
    );
    return element(
      'ext:UBLExtensions',
      [element('ext:UBLExtension', [element('ext:ExtensionContent', [extension])])],
      { 'xmlns:ext': 'urn:oasis:names:specification:ubl:schema:xsd:CommonExtensionComponents-2' }
    );
  }

  /** What a discount over the whole invoice takes off each tax group. */
  function discountOfAll() {
    return totals.groups.map((group) => {
      const lines = items.filter(
        (item) => item.tax_category === group.category && rateOf(item) === group.rate
      );
      const undiscounted = sumOf(lines.map(({ total }) => total));
      const discount = minus(exact(undiscounted), exact(group.base));
      return (
        discount.units !== 0n &&
        element('cac:AllowanceCharge', [
          element('cbc:ChargeIndicator', 'false'),
          discountReason,
          element('cbc:MultiplierFactorNumeric', toNumber(exact(invoice.average_discount))),
          amount('cbc:Amount', discount),
          amount('cbc:BaseAmount', undiscounted),
          taxCategory('cac:TaxCategory', group)
        ])
      );
    });
  }

  function monetaryTotal() {
    const lines = sumOf(items.map(({ total }) => total));
    const prepaid = prepaidOf(stated, invoice.applied_advances);
    const rounding = stated ? roundingOf(stated) : 0;
    return element('cac:LegalMonetaryTotal', [
      amount('cbc:LineExtensionAmount', lines),
      amount('cbc:TaxExclusiveAmount', totals.total),
      amount('cbc:TaxInclusiveAmount', totals.total_to_pay),
      amount('cbc:AllowanceTotalAmount', minus(exact(lines), exact(totals.total))),
      amount('cbc:PrepaidAmount', prepaid),
      rounding !== 0 && amount('cbc:PayableRoundingAmount', rounding),
      amount('cbc:PayableAmount', sumOf([totals.total_to_pay, -prepaid, rounding]))
    ]);
  }

  function line(item: InvoiceItem, index: number) {
    const isInPercent = !isAbove(exact(item.allowance_charge_amount));
    return element(`cac:${root}Line`, [
      element('cbc:ID', index + 1),
      element(isCreditNote ? 'cbc:CreditedQuantity' : 'cbc:InvoicedQuantity', item.quantity, {
        unitCode: item.jm
      }),
      amount('cbc:LineExtensionAmount', item.total),
      item.discount > 0 &&
        element('cac:AllowanceCharge', [
          element('cbc:ChargeIndicator', 'false'),
          discountReason,
          // The percentage says more than its rounded amount: whoever computes again gets the same cents.
          isInPercent && element('cbc:MultiplierFactorNumeric', toNumber(exact(item.discount_pct))),
          amount('cbc:Amount', item.discount),
          isInPercent && amount('cbc:BaseAmount', times(exact(item.jm_price), exact(item.quantity)))
        ]),
      element('cac:Item', [
        element('cbc:Description', item.description),
        element('cbc:Name', item.name),
        element('cac:BuyersItemIdentification', [element('cbc:ID', item.buyers_item_id)]),
        element('cac:SellersItemIdentification', [element('cbc:ID', item.sifra)]),
        taxCategory('cac:ClassifiedTaxCategory', { category: item.tax_category, rate: rateOf(item) })
      ]),
      element('cac:Price', [element('cbc:PriceAmount', item.jm_price, { currencyID: invoice.currency })])
    ]);
  }
}

/** Those that it corrects, and the advances that it takes. */
function earlierInvoices({ source_invoices: sources = [], applied_advances: advances = [] }: InvoiceForm) {
  const isNamed = (number?: string) => sources.some((source) => source.invoice_number === number);
  const others = advances.filter(({ invoice_number: number }) => !isNamed(number));
  return [...sources, ...others.map(({ invoice_number }) => ({ invoice_number, invoice_date: '' }))];
}

/** "Discount" in the list that the standard names. */
const discountReason = element('cbc:AllowanceChargeReasonCode', '95');

const rateOf = ({ tax }: InvoiceItem) => toNumber(exact(tax));

const unitCodes = new Map(
  exchangeUnits.flatMap(({ Code, Symbol, NameSrbLtn, NameEng }) =>
    [Code, Symbol, NameSrbLtn, NameEng].map((name) => [name.toUpperCase(), Code])
  )
);
/** Invoices abroad name units in whatever words; what no list knows is counted as "one". */
const unitAbroad = (unit: string) => unitCodes.get(normalizeUnitCode(unit)) ?? 'C62';

const codesAbroad = { K: 'VATEX-EU-IC', G: 'VATEX-EU-G' };
/** The legal basis at home is told along. */
const writtenAbroad = (category?: keyof typeof codesAbroad, basis?: string): Exemption =>
  category ? { category, code: codesAbroad[category], text: basis } : { category: 'Z' };

const taxCategory = (
  name: string,
  { category, rate }: Pick<TaxGroup, 'category' | 'rate'>,
  exemption?: Exemption
) =>
  element(name, [
    // The standard tells the rates above zero apart by the percentage alone.
    element('cbc:ID', rate === 0 ? category : 'S'),
    element('cbc:Percent', rate),
    element('cbc:TaxExemptionReasonCode', rate === 0 ? exemption?.code : ''),
    element('cbc:TaxExemptionReason', rate === 0 ? exemption?.text : ''),
    element('cac:TaxScheme', [element('cbc:ID', 'VAT')])
  ]);

type Party = Pick<Seller, 'name' | 'pib' | 'mb' | 'address' | 'city' | 'zip' | 'country' | 'email'> & {
  jbkjs?: string;
};

const buyerParty = (invoice: InvoiceForm, home: string): Party => ({
  name: invoice.client_firm_name,
  pib: invoice.client_pib ?? '',
  mb: invoice.client_mb ?? '',
  address: invoice.client_address ?? '',
  city: invoice.client_city ?? '',
  zip: invoice.client_zip ?? '',
  country: invoice.client_country || home,
  email: invoice.client_email ?? '',
  jbkjs: invoice.client_jbkjs
});

const countryElement = (code: string) => element('cac:Country', [element('cbc:IdentificationCode', code)]);

function party(
  { name, pib, mb, address, city, zip, country, email, jbkjs }: Party,
  participant?: Participant
) {
  // 9948 names Serbian tax numbers among Europe's electronic addresses.
  const endpoint = participant ?? (country === 'RS' ? { scheme: '9948', id: pib } : undefined);
  return element('cac:Party', [
    endpoint && element('cbc:EndpointID', endpoint.id, { schemeID: endpoint.scheme }),
    element('cac:PartyIdentification', [element('cbc:ID', jbkjs && `JBKJS:${jbkjs}`)]),
    element('cac:PartyName', [element('cbc:Name', name)]),
    element('cac:PostalAddress', [
      element('cbc:StreetName', address),
      element('cbc:CityName', city),
      element('cbc:PostalZone', zip),
      countryElement(country)
    ]),
    element('cac:PartyTaxScheme', [
      // Outside the Union people write the number without its country.
      element('cbc:CompanyID', /^\d/.test(pib) ? country + pib : pib),
      pib && element('cac:TaxScheme', [element('cbc:ID', 'VAT')])
    ]),
    element('cac:PartyLegalEntity', [element('cbc:RegistrationName', name), element('cbc:CompanyID', mb)]),
    element('cac:Contact', [element('cbc:ElectronicMail', email)])
  ]);
}
