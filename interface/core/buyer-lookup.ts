import { checkBuyer, type BuyerLookup } from '#contract/reference.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import { apiClient } from './http.ts';
import { translate } from './language.svelte.ts';

type FailedLookup = { found: false; lookup_failed: true; error: string };
type Buyer = {
  client_type?: string;
  client_jbkjs?: string;
  /** Whether the invoice also goes to the central register, as public bodies need it. */
  posalji_na_crf?: boolean;
  client_firm_name?: string;
  client_mb?: string;
};

const failed = (error: string): FailedLookup => ({ found: false, lookup_failed: true, error });

/** Whether a buyer receives invoices through the exchange. Never fails: the answer says so instead. */
export async function isOnSef(
  pib: string | null | undefined,
  jbkjs: string | null | undefined = ''
): Promise<BuyerLookup | FailedLookup> {
  const number = pib?.trim();
  if (!number) return failed(translate('errors.enterPib'));
  if (number.length !== 9 && number.length !== 13) return failed(translate('errors.pibLength'));
  try {
    const company_id = readPersistedKey('company_id') ?? '';
    return await apiClient.call(checkBuyer, {
      body: { company_id, pib: number, jbkjs: jbkjs?.trim() ?? '' }
    });
  } catch (error) {
    console.error('Error checking SEF', error);
    return failed(translate('errors.sefCheck'));
  }
}

/** The buyer with what the exchange knows of him; what the user has typed stays. */
export function mergeBuyerLookup<Form extends Buyer>(
  buyer: Form,
  lookup: BuyerLookup | FailedLookup | null | undefined
): Form {
  const withoutNumber = { ...buyer, client_jbkjs: '', posalji_na_crf: false };
  if (buyer.client_type === 'individual') return withoutNumber;
  if (!lookup || lookup.lookup_failed) return { ...buyer };
  if (!lookup.found) return withoutNumber;
  return {
    ...buyer,
    client_jbkjs: lookup.jbkjs,
    posalji_na_crf: lookup.jbkjs !== '' && lookup.crf_eligible,
    client_firm_name: buyer.client_firm_name || lookup.name,
    client_mb: buyer.client_mb || lookup.mb
  };
}
