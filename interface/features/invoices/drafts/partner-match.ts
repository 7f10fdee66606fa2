import { foldText } from '#domain/search-text.ts';

type Identity = { pib?: string; mb?: string; jmbg?: string };
type NamedPartner = Identity & { firm_name?: string; company_name?: string; name?: string };

/** Numbers are written with and without blanks, tax numbers of other countries in any letters. */
const readNumber = (number: string | undefined) => (number ?? '').replace(/\s/g, '').toUpperCase();

/** The partner that an invoice's buyer is: by the first of his numbers that a partner has, else by name. */
export function findMatchingPartner<Partner extends NamedPartner>(
  partners: readonly Partner[] | null | undefined,
  { buyerName, ...buyer }: Identity & { buyerName?: string }
): Partner | undefined {
  const known = Array.isArray(partners) ? partners : [];
  for (const field of ['pib', 'mb', 'jmbg'] as const) {
    const number = readNumber(buyer[field]);
    const match = number && known.find((partner) => readNumber(partner[field]) === number);
    if (match) return match;
  }
  const name = foldText(buyerName ?? '');
  if (!name) return undefined;
  return known.find(
    (partner) => foldText(partner.firm_name || partner.company_name || partner.name || '') === name
  );
}
