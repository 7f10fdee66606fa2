/** Whether an international account number, written without spaces, has its length and check digits right. */
export function isIban(text: string) {
  if (!/^[A-Z]{2}\d{2}[A-Z0-9]{11,30}$/.test(text)) return false;
  const digits = (text.slice(4) + text.slice(0, 4)).replace(/[A-Z]/g, (letter) =>
    String(parseInt(letter, 36))
  );
  return BigInt(digits) % 97n === 1n;
}
