/** Digits and at most one point, without a sign; empty is 0, but a point alone is no number. */
export const isDecimalText = (text: string) => /^\d*(?:\.\d*)?$/.test(text) && Number.isFinite(Number(text));
