/** Digits are all alike; points and commas are narrow. */
const widthOfSign = (sign: string) => (/\d/.test(sign) ? 8.5 : /\p{L}/u.test(sign) ? 10 : 4);

/** How much room an amount takes in a table, in pixels: one that is cut is another amount. */
export const amountWidth = (text: string) => [...text].reduce((sum, sign) => sum + widthOfSign(sign), 0);
