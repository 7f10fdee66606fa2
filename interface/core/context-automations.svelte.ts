import type { Query } from '#contract/endpoint.ts';
import type { listContextAutomations } from '#contract/share-workflows.ts';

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
