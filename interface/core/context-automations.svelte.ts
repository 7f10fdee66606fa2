import type { Query } from '#contract/endpoint.ts';
import { listContextAutomations } from '#contract/share-workflows.ts';
import { apiClient } from './http.ts';
import { loadWhenDrawn } from './load.svelte.ts';

/** A list, folder or mailbox on which automations can act. */
export type AutomationPlace = Query<typeof listContextAutomations> & {
  /** As the user knows it; rules made here bear it in their names. */
  label: string;
};

/** The panel with the automations of one place. Any page opens it; the shell shows it. */
class ContextAutomations {
  place = $state.raw<AutomationPlace>();
  /** Counts what was done in the panel: whoever shows numbers of it asks again. */
  changes = $state(0);

  open = (place: AutomationPlace) => void (this.place = place);
  close = () => void (this.place = undefined);
  noteChange = () => void (this.changes += 1);
}

export const contextAutomations = new ContextAutomations();

const ask = ({ label: _label, ...query }: AutomationPlace, signal: AbortSignal) =>
  apiClient.call(listContextAutomations, { query, signal, skipErrorReportPrompt: true });

/** How many automations are on at a place, and whether one has stopped by itself. Nothing before that is known. */
export function countAutomations(of: () => AutomationPlace | undefined) {
  let active = $state(0);
  let needsAttention = $state(false);
  loadWhenDrawn(
    () => ({ place: JSON.stringify(of()), changes: contextAutomations.changes }),
    async (_, signal) => {
      const place = of();
      // The page does its work without the number.
      const answer = place && (await ask(place, signal).catch(() => undefined));
      if (signal.aborted) return;
      const automations = answer?.automations ?? [];
      active = automations.filter(({ is_active: isActive }) => isActive).length;
      needsAttention = automations.some((automation) => automation.needs_attention);
    }
  );
  return {
    get active() {
      return active;
    },
    get needsAttention() {
      return needsAttention;
    }
  };
}
