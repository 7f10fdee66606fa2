import type { PayablesReadiness } from '#contract/payables.ts';
import { coreApi } from '#core/core-api.ts';
import { load } from '#core/load.svelte.ts';
import { accountsPayableApi } from './api.ts';
import { payableChanges } from './changes.svelte.ts';

/** How ready the company is, and what waits in each list. The pages work without it. */
export function loadReadiness() {
  const mayAsk = () => coreApi.hasPermission('ap-cases-read') || coreApi.hasPermission('ap-approvals-decide');
  let readiness = $state.raw<PayablesReadiness>();
  load(
    () => [mayAsk(), payableChanges.count],
    async (_, signal) => {
      if (!mayAsk()) return;
      readiness = await accountsPayableApi.readiness({ signal }).catch(() => readiness);
    }
  );
  return {
    get current() {
      return readiness;
    }
  };
}
