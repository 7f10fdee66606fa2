import { toCents, type Amount } from '#domain/money.ts';
import { exemptionAbroad } from '#domain/tax.ts';
import { asksForPayment } from '#domain/invoice-types.ts';
import { paymentReference, writePaymentQr } from '#domain/payment-qr.ts';
import { factsOf, placeOf, type DocumentContent, type Fact, type Party } from './content.ts';
import { documentFormats, type DocumentFormats } from './formats.ts';
import { readAmounts } from './invoice-amounts.ts';
import type { PrintedAccount, PrintedInvoice, PrintedSeller } from './printed-invoice.ts';
import { invoiceDocumentTitle } from './title.ts';
import { documentLanguage, documentWords, type DocumentWords } from './words.ts';

/** Longer lists stand below the lines, where there is room for all of them. */
const longestFact = 60;

export function readInvoice(printed: PrintedInvoice): DocumentContent {
  const { invoice, seller, isDomestic } = printed;
  const language = documentLanguage(invoice.invoice_lang, isDomestic);
  const words = documentWords[language];
  const formats = documentFormats(language);
  const ownTitle = invoiceDocumentTitle(invoice, words);
  const title = printed.isCancelled ? `${ownTitle} – ${words.cancelled}` : ownTitle;
  const { payableAmount, isExempt, ...amounts } = readAmounts(printed, { words, formats });
  const isAdvance = invoice.type.endsWith('386');
  const isCredit = invoice.type.endsWith('381');
  const isToPay = asksForPayment(invoice.type) && !printed.isCancelled && toCents(payableAmount) > 0;
  const issuedOn = formats.day(invoice.invoice_date);
  const references = factsOf([
    [words.corrects, listed(invoice.source_invoices?.map((source) => source.invoice_number))],
    [words.despatch, listed(invoice.despatch_advices?.map((advice) => advice.number))]
  ]);

  return {
    words,
    title,
    number: invoice.invoice_number ?? '',
    facts: [
      ...factsOf([
        [words.issued, issuedOn],
        [words.issuedAt, isDomestic ? seller.city : ''],
        [words.supplied, formats.day(invoice.promet_date)],
        [words.due, isToPay ? formats.day(invoice.invoice_due_date) : ''],
        [words.advancePaid, formats.day(invoice.avans_payment_date)],
        [words.contract, invoice.broj_ugovora],
        [words.period, periodOf(invoice.period_from, invoice.period_to, formats)]
      ]),
      ...references.filter(({ value }) => value.length <= longestFact)
    ],
    seller: sellerOf(seller, words, isDomestic ? '' : formats.country(seller.country)),
    buyer: buyerOf(printed, words, formats),
    payment: isToPay ? readPayment(printed, words) : [],
    qr: isToPay ? readQr(printed, title, payableAmount) : undefined,
    ...amounts,
    payableLabel: printed.isCancelled
      ? words.gross
      : isAdvance
        ? words.received
        : isCredit
          ? words.credited
          : words.payable,
    payable: `${formats.money(payableAmount)}\u00a0${invoice.currency}`,
    remarks: [
      ...references.filter(({ value }) => value.length > longestFact),
      ...factsOf([
        [words.exemption, isExempt ? exemptionOf(printed, words) : ''],
        [words.note, invoice.note]
      ])
    ],
    author: printed.author ?? '',
    issuedOn
  };
}

/** At home the article says it all; a buyer abroad needs the reason in words that he knows. */
function exemptionOf({ invoice, seller, isDomestic, exemptionReason }: PrintedInvoice, words: DocumentWords) {
  const buyer = { country: invoice.client_country || seller.country, pib: invoice.client_pib ?? '' };
  const category = isDomestic ? undefined : exemptionAbroad(seller, buyer);
  return [category && words.exemptions[category], exemptionReason].filter(Boolean).join('. ');
}

const listed = (values: (string | undefined)[] = []) => values.filter(Boolean).join(', ');

const periodOf = (from: string | undefined, to: string | undefined, { day }: DocumentFormats) =>
  from || to ? `${day(from)} – ${day(to)}` : '';

export const sellerOf = (seller: PrintedSeller, words: DocumentWords, country = ''): Party => ({
  name: seller.name,
  lines: [seller.address, placeOf(seller.zip, seller.city), country, seller.email].filter(Boolean),
  ids: factsOf([
    [words.taxId, seller.pib],
    [words.registrationId, seller.mb]
  ])
});

const buyerOf = (
  { invoice, isDomestic }: PrintedInvoice,
  words: DocumentWords,
  formats: DocumentFormats
): Party => ({
  name: invoice.client_firm_name,
  lines: [
    invoice.client_address ?? '',
    placeOf(invoice.client_zip, invoice.client_city),
    isDomestic ? '' : formats.country(invoice.client_country)
  ].filter(Boolean),
  ids: factsOf([
    [words.taxId, invoice.client_pib],
    [words.registrationId, invoice.client_mb],
    [words.publicFundsId, invoice.client_jbkjs],
    [words.personalId, invoice.client_type === 'individual' ? invoice.client_jmbg : '']
  ])
});

function readPayment({ invoice, seller, account, isDomestic }: PrintedInvoice, words: DocumentWords): Fact[] {
  const number = invoice.invoice_number ?? '';
  if (!isDomestic)
    return [...foreignAccount(seller, account, words), ...factsOf([[words.reference, number]])];
  const reference = paymentReference(number);
  return factsOf([
    [words.account, seller.account_number],
    [words.reference, reference && `${reference.model} ${reference.number}`]
  ]);
}

const foreignAccount = (seller: PrintedSeller, account: PrintedAccount | undefined, words: DocumentWords) =>
  account?.iban
    ? factsOf([
        ['IBAN', account.iban.replace(/\s/g, '').replace(/.{4}(?=.)/g, '$& ')],
        ['SWIFT', account.swift],
        [words.bank, account.bank_name]
      ])
    : factsOf([[words.account, seller.account_number]]);

/** Only for dinars: the standard knows no other money. */
function readQr({ invoice, seller, isDomestic }: PrintedInvoice, title: string, amount: Amount) {
  if (!isDomestic || invoice.currency !== 'RSD') return;
  const order = writePaymentQr({
    account: seller.account_number,
    recipient: [seller.name, seller.address, placeOf(seller.zip, seller.city)],
    amount,
    invoiceNumber: invoice.invoice_number ?? '',
    purpose: `${title} ${invoice.invoice_number}`,
    isPayerCompany: invoice.client_type !== 'individual'
  });
  return 'text' in order ? order.text : undefined;
}
