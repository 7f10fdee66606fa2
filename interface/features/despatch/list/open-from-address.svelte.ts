import { goto } from '$app/navigation';
import { page } from '$app/state';
import { getDespatchAdvice } from '#contract/despatch-advices.ts';
import { apiClient } from '#core/http.ts';
import { load } from '#core/load.svelte.ts';
import { openAdvice } from './store.svelte.ts';

/** Messages lead to a document by its list's address. It is opened once: a reload doesn't show it again. */
export function openFromAddress() {
  load(
    () => page.url.searchParams.get('adviceId'),
    async (adviceId, signal) => {
      if (!adviceId) return;
      const { data: advice } = await apiClient.call(getDespatchAdvice, { params: { adviceId }, signal });
      if (advice) openAdvice(advice);
      await goto(page.url.pathname, { replace: true, reset: false });
    }
  );
}
