import { localDay } from '#core/format.ts';
import { source } from '../frame/source.svelte.ts';

/** What was used in a month: the present one, until another is chosen of those that have figures. */
export function monthlyUsage<Usage extends { months: string[] }>(
  ask: (month: string, signal: AbortSignal) => Promise<Usage>
) {
  const present = localDay().slice(0, 7);
  let month = $state(present);
  let months = $state.raw([present]);
  const usage = source(
    () => month,
    async (wanted, signal) => {
      const answer = await ask(wanted, signal);
      months = answer.months;
      return answer;
    }
  );
  return {
    usage,
    get months() {
      return months;
    },
    get month() {
      return month;
    },
    set month(chosen) {
      month = chosen;
    }
  };
}
