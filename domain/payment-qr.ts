import { remainderBy97 } from './check-digits.ts';
import { exact, isAbove, moneyText, type Amount } from './money.ts';

/** Why a payment order can't be written. */
export type IpsQrError = 'INVALID_ACCOUNT' | 'INVALID_AMOUNT' | 'INVALID_REFERENCE';

export type PaymentOrder = {
  /** A Serbian account in any of its spellings: "901-12450318-62", all 18 digits, or the IBAN. */
  account: string;
  /** Whom the account belongs to: name and address, one below the other. */
  recipient: readonly string[];
  /** In dinars: the standard knows no other currency. */
  amount: Amount;
  /** The number of the invoice; from it comes the reference by which the payment is recognised. */
  invoiceNumber: string;
  purpose: string;
  isPayerCompany: boolean;
};

/** Payments without cash: for goods and services between companies, or on a citizen's order. */
const paymentCodes = { company: '220', citizen: '289' };
const maxAmountDigits = 15;
const maxRecipientSigns = 70;
const maxPurposeSigns = 35;
const maxReferenceSigns = 35;

/** The text of a payment's QR code as the National Bank's IPS standard has it. */
export function writePaymentQr(order: PaymentOrder): { text: string } | { error: IpsQrError } {
  const account = readAccount(order.account);
  if (!account) return { error: 'INVALID_ACCOUNT' };
  const amount = moneyText(order.amount).replace('.', ',');
  if (!isAbove(exact(order.amount)) || amount === '0,00' || amount.length > maxAmountDigits) {
    return { error: 'INVALID_AMOUNT' };
  }
  const reference = paymentReference(order.invoiceNumber);
  if (!reference) return { error: 'INVALID_REFERENCE' };
  const fields = {
    K: 'PR',
    V: '01',
    C: '1',
    R: account,
    N: shorten(order.recipient.map(oneLine).filter(Boolean).join('\r\n'), maxRecipientSigns),
    I: `RSD${amount}`,
    SF: order.isPayerCompany ? paymentCodes.company : paymentCodes.citizen,
    S: shorten(oneLine(order.purpose), maxPurposeSigns),
    RO: reference.model + reference.number
  };
  return {
    text: Object.entries(fields)
      .map(([key, value]) => `${key}:${value}`)
      .join('|')
  };
}

/** The bar separates the fields, so no field may hold one. */
const oneLine = (text: string) => text.replace(/[|\s]+/g, ' ').trim();
const shorten = (text: string, signs: number) => [...text].slice(0, signs).join('').trim();

/** All 18 digits of an account, its middle part filled up with zeros; nothing where the check digits are wrong. */
export function readAccount(text: string) {
  const compact = text.replace(/\s/g, '').replace(/^RS\d\d/i, '');
  const [, bank, middle, check] =
    /^(\d{3})-(\d{1,13})-(\d{2})$/.exec(compact) ?? /^(\d{3})(\d{13})(\d{2})$/.exec(compact) ?? [];
  if (!bank || !middle || !check) return;
  const digits = bank + middle.padStart(13, '0') + check;
  return remainderBy97(digits) === 1n ? digits : undefined;
}

/** What the payer writes under "poziv na broj": the invoice's number behind two check digits, after model 97. */
export function paymentReference(invoiceNumber: string) {
  const signs = invoiceNumber
    .toUpperCase()
    .replaceAll('Đ', 'D')
    .normalize('NFD')
    .replace(/[^0-9A-Z]/g, '');
  const model = '97';
  if (!signs || signs.length + 4 > maxReferenceSigns) return;
  const check = 98n - remainderBy97(`${signs}00`);
  return { model, number: String(check).padStart(2, '0') + signs };
}
