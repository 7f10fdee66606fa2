import { searchPublicFunds, type PublicFundsRow } from '#contract/public-registers.ts';
import { askRegister, cleanText, registerAddress } from './ask-register.ts';

/** A body that lives on public funds; invoices to it are also registered in the central register. */
export type PublicFundsUser = {
  jbkjs: string;
  name: string;
  mb: string;
  pib: string;
  place: string;
  address: string;
  active: boolean;
  /** As the register words it. */
  type: string;
  typeCode: string;
  crfEligible: boolean;
  email: string;
};

/** Public companies are listed as well, but trade like all others. */
const excludedTypes = ['7'];
const codeOf = (type: string) => /^\d+/.exec(type)?.[0] ?? '';

type Options = {
  /** Where several bodies share a tax number, this one is meant. */
  jbkjs?: string;
  signal?: AbortSignal;
};

/** Answers nothing for who is no public-funds user; fails with one plain word where the number can't be one. */
export async function checkPublicFundsUser(
  pib: string,
  { jbkjs, signal }: Options = {}
): Promise<PublicFundsUser | undefined> {
  const number = pib.trim();
  if (!number) throw new Error('empty-pib');
  if (!/^(\d{9}|\d{13})$/.test(number)) throw new Error('invalid-pib');

  const address = registerAddress(__REGISTERS__.publicFunds, searchPublicFunds);
  const answer = await askRegister(`${address}?${new URLSearchParams({ pib: number })}`, signal);
  const { rows = [], total } = (await answer.json()) as { rows?: Partial<PublicFundsRow>[]; total?: number };
  if (total === 0) return;

  const users = rows.filter((row) => !excludedTypes.includes(codeOf(cleanText(row.tip))));
  const row = users.find(({ jbbk }) => jbkjs && jbbk === jbkjs) ?? users[0];
  if (!row) return;
  const type = cleanText(row.tip);
  return {
    jbkjs: row.jbbk ?? '',
    name: row.naziv ?? '',
    mb: row.mb ?? '',
    pib: row.pib ?? number,
    place: row.mesto ?? '',
    address: row.adresa ?? '',
    active: cleanText(row.aktivnost).startsWith('0'),
    type,
    typeCode: codeOf(type),
    crfEligible: true,
    email: row.email ?? ''
  };
}
