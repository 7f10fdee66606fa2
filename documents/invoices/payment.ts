/*
 * Finds the account to pay into and the payment reference on a sheet. Numbers known by their own
 * form come first, the surest of them winning; a number behind an account label is sought only
 * where there are none.
 */
import { leadingIban } from '#domain/iban.ts';
import { findLabelled, readingAt, type Sheet } from './sheet.ts';

export function findPayment(sheet: Sheet) {
  const accounts = sheet.cells.flatMap((cell) => {
    const iban = readIban(cell.text);
    const local = /\b\d{3}-\d{1,13}-\d{2}\b/.exec(cell.text)?.[0];
    return [
      ...(iban ? [readingAt(cell, iban.value, iban.isChecked ? 0.98 : 0.5)] : []),
      ...(local ? [readingAt(cell, local, 0.6)] : [])
    ];
  });
  const [account] = accounts.sort((one, other) => other.confidence - one.confidence);
  const reference = findLabelled(
    sheet,
    [/\b(poziv na broj|sklic|verwendungszweck|zahlungsreferenz|payment reference|variabilni symbol)\b[\s:]*/],
    ({ text }) => /^(?:(?:SI|RF|HR)?\d\d )?[\d/-]{3,25}/.exec(text)?.[0].trim()
  );
  return { account: account ?? findLabelledAccount(sheet), reference };
}

const findLabelledAccount = (sheet: Sheet) =>
  findLabelled(
    sheet,
    [
      /\b(account|kontonummer|kontonr|konto|tekuci racun|ziro racun|trr)\b[\s.:#]*(no|number|br|broj)?[\s.:#]*/
    ],
    ({ text }) => /^[\d-]{6,20}\b/.exec(text)?.[0]
  );

function readIban(text: string) {
  const printed = /\b[A-Z]{2}\d{2} ?[A-Z\d]{2}[A-Z\d ]{9,40}/.exec(text)?.[0];
  if (!printed) return;
  const checked = leadingIban(printed);
  // Where leadingIban gives nothing, the printed signs count only if the cell says IBAN, and at
  // 0.5 they rank below a local number's 0.6.
  const value = checked ?? (/iban/i.test(text) ? printed.replaceAll(' ', '').slice(0, 34) : undefined);
  return value ? { value, isChecked: Boolean(checked) } : undefined;
}
