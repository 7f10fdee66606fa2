import { getControlCenter } from '#contract/home.ts';
import { apiClient } from '#core/http.ts';
import { checkSession } from '#core/session.svelte.ts';

const ask = (companyId: string) =>
  apiClient.call(getControlCenter, { params: { companyId }, headers: { company_id: companyId } });

let early: { companyId: string; until: number; answer: ReturnType<typeof ask> } | undefined;

/** Asks for what a company's home shows while its page is still being drawn. */
export function askForHome(companyId: string) {
  const answer = checkSession().then(() => ask(companyId));
  // Whoever takes it hears of the failure.
  answer.catch(() => {});
  early = { companyId, until: Date.now() + 5000, answer };
}

/** The early answer, once; nothing for another company, or where the home wasn't shown at once. */
export function takeEarlyAnswer(companyId: string) {
  const taken = early;
  early = undefined;
  return taken?.companyId === companyId && Date.now() < taken.until ? taken.answer : undefined;
}
