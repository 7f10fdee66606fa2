import { Action } from '#core/action.svelte.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { connectorOf, type ConnectorKey } from '../connectors.ts';

type Declaration = {
  /** What stays, and what ends. */
  text: PlainMessageKey;
  run: () => Promise<unknown>;
  /** Loads the page's own state again. */
  refreshes: () => Promise<unknown>;
};

/** The end of a company's connection to an outside system. */
export function disconnection(key: ConnectorKey, { text, run, refreshes }: Declaration) {
  const values = { name: connectorOf(key).name };
  return new Action({
    label: 'settings.integrations.disconnect',
    icon: 'lucide:unlink',
    question: () => ({
      title: translate('settings.integrations.disconnectQuestion', { values }),
      message: translate(text),
      danger: true
    }),
    success: () => translate('settings.integrations.disconnected', { values }),
    run,
    refreshes: () => Promise.all([refreshes(), companyModulesStore.refresh()])
  });
}
