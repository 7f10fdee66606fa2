import type { FieldDataType } from '#contract/assurance-values.ts';
import { readTypedNumber } from '#core/typed-number.ts';

type Refused = 'money' | 'number' | 'boolean' | 'unsupported structured value';

/** Fails with a word for what is wrong. */
export class WrongFieldValue extends Error {
  readonly reason: Refused;

  constructor(reason: Refused) {
    super(reason);
    this.reason = reason;
  }
}

/** The typed value of what a reviewer has entered. The choice is that between yes and no: "true", "false" or "". */
export function parseReviewedFieldValue(
  dataType: FieldDataType | (string & {}),
  text: string,
  currencyText = '',
  choice = ''
): string | number | boolean | { amount: number; currency: string } {
  switch (dataType) {
    case 'money': {
      const [amount, currency] = [Number(text), currencyText.trim().toUpperCase()];
      if (!text.trim() || !Number.isFinite(amount) || !/^[A-Z]{3}$/.test(currency))
        throw new WrongFieldValue('money');
      return { amount, currency };
    }
    case 'integer':
    case 'decimal': {
      // One whole literal, such as "12.5", "1e3" or "0x1F": neither units nor commas belong to it.
      const number = Number(text);
      if (!Number.isFinite(number)) throw new WrongFieldValue('number');
      return number;
    }
    case 'boolean':
      if (choice !== 'true' && choice !== 'false') throw new WrongFieldValue('boolean');
      return choice === 'true';
    case 'json':
      throw new WrongFieldValue('unsupported structured value');
    default:
      return text.trim();
  }
}

/**
 * A number as it is written in the user's language, as the literal that the parser reads: where a comma divides the
 * decimals, "1.150" is more than a thousand.
 */
export const toLiteral = (text: string) => String(readTypedNumber(text) ?? text);
