import { searchBusinessRegistry } from './company-register.ts';
import { checkPublicFundsUser } from './public-funds.ts';

/** In which a buyer may differ from the company register. */
export const comparedFields = ['firm_name', 'mb', 'address', 'city', 'zip'] as const;
type BuyerData = Partial<Record<(typeof comparedFields)[number] | 'jbkjs', string>>;

export type RegistryDiff = {
  /** What the registers know otherwise. A `jbkjs` of "" clears the buyer's; a missing one says nothing. */
  diff: BuyerData & { budget_user?: true; crf_eligible?: boolean; kjs_type_code?: string };
  /** The company register answered, and doesn't know the number. */
  nbsMissed: boolean;
  budgetUser: boolean;
};

/** Compares a buyer with the public registers. One that doesn't answer changes nothing. */
export async function compareWithRegistry(pib: string, current: BuyerData = {}): Promise<RegistryDiff> {
  const diff: RegistryDiff['diff'] = {};
  if (!/^(\d{9}|\d{13})$/.test(pib)) {
    return { diff, nbsMissed: false, budgetUser: false };
  }
  const [companies, user] = await Promise.allSettled([
    searchBusinessRegistry({ pib }),
    checkPublicFundsUser(pib, { jbkjs: current.jbkjs })
  ]);

  const company = companies.status === 'fulfilled' ? companies.value[0] : undefined;
  for (const field of comparedFields) {
    if (company?.[field] && company[field] !== current[field]) diff[field] = company[field];
  }

  const budgetUser = user.status === 'fulfilled' ? user.value : undefined;
  if (budgetUser) {
    if (budgetUser.jbkjs && budgetUser.jbkjs !== current.jbkjs) diff.jbkjs = budgetUser.jbkjs;
    diff.budget_user = true;
    diff.crf_eligible = budgetUser.crfEligible;
    diff.kjs_type_code = budgetUser.typeCode;
  } else if (user.status === 'fulfilled' && current.jbkjs) {
    diff.jbkjs = '';
  }

  return {
    diff,
    nbsMissed: companies.status === 'fulfilled' && companies.value.length === 0,
    budgetUser: Boolean(budgetUser)
  };
}
