/** The remainder by 97, on which the check digits of accounts and payment references rest; letters count as 10 to 35. */
export const remainderBy97 = (signs: string) =>
  BigInt([...signs].map((sign) => parseInt(sign, 36)).join('')) % 97n;
