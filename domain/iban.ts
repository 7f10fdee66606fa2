import { remainderBy97 } from './check-digits.ts';

/** How many characters each country's account numbers have; a part of one passes the check digits now and then. */
const lengths = new Map(
  (
    'AD24 AE23 AL28 AT20 AZ28 BA20 BE16 BG22 BH22 BI27 BR29 BY28 CH21 CR22 CY28 CZ24 DE22 DJ27 DK18 DO28 EE20 EG29 ' +
    'ES24 FI18 FK18 FO18 FR27 GB22 GE22 GI23 GL18 GR27 GT28 HN28 HR21 HU28 IE22 IL23 IQ23 IS26 IT27 JO30 KW30 KZ20 ' +
    'LB28 LC32 LI21 LT20 LU20 LV21 LY25 MC27 MD24 ME22 MK19 MN20 MR27 MT31 MU30 NI28 NL18 NO15 OM23 PK24 PL28 PS29 ' +
    'PT25 QA29 RO24 RS22 RU33 SA24 SC31 SD18 SE24 SI19 SK24 SM27 SO23 ST25 SV28 TL23 TN24 TR26 UA29 VA22 VG24 XK20 YE30'
  )
    .split(' ')
    .map((country) => [country.slice(0, 2), Number(country.slice(2))])
);

/** Whether an international account number, written without spaces, has its length and check digits right. */
export const isIban = (text: string) =>
  /^[A-Z]{2}\d{2}[A-Z0-9]+$/.test(text) &&
  text.length === lengths.get(text.slice(0, 2)) &&
  remainderBy97(text.slice(4) + text.slice(0, 4)) === 1n;

/** The account number with which a text begins. It is printed in groups, and what follows may look like one more. */
export function leadingIban(text: string): string | undefined {
  const signs = text.replaceAll(' ', '');
  const iban = signs.slice(0, lengths.get(signs.slice(0, 2)) ?? 0);
  return isIban(iban) ? iban : undefined;
}
