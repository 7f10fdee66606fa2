import { assetAssuranceClient } from '../client.ts';
import { announcePortfolioChange } from '../frame/portfolios.svelte.ts';

const pause = 1500;
const mostAsked = 20;

/**
 * All places are compared with an applied checklist by and by. Whoever has gone on to the tasks sees them come, so this
 * outlives the page on which it was applied.
 */
export async function followCheck(portfolioId: string, appliedAt: string) {
  for (let asked = 0; asked < mostAsked; asked += 1) {
    await new Promise((resolve) => setTimeout(resolve, pause));
    // Nobody waits for this: without an answer the next page brings the counts.
    const snapshot = await assetAssuranceClient.snapshot(portfolioId).catch(() => undefined);
    if (!snapshot) return;
    if (snapshot.checked_at && snapshot.checked_at >= appliedAt) break;
  }
  announcePortfolioChange(portfolioId);
}
