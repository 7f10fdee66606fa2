import {
  getTeamsNotifications,
  saveTeamsNotifications,
  testTeamsNotifications,
  type TeamsEvent,
  type TeamsNotificationSettings
} from '#contract/microsoft365.ts';
import { failureText, refusedField, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { microsoftFailures, reportUnsaved } from './failures.ts';

/** Which of the company's events a channel is told. */
export class TeamsNotifications {
  /** Missing until the first answer. */
  settings = $state.raw<TeamsNotificationSettings>();
  /** Empty after each save: the service keeps it, and shows it to nobody. */
  workflowUrl = $state('');
  events = $state.raw<TeamsEvent[]>([]);
  isSaving = $state(false);
  test = $state<'idle' | 'testing' | 'success' | 'error'>('idle');
  addressFault = $state('');

  readonly #changes = new FormChanges(() => [this.workflowUrl, [...this.events].sort()]);
  readonly isChanged = $derived(this.settings !== undefined && this.#changes.exist());

  load = async (signal?: AbortSignal) => {
    this.#show((await apiClient.call(getTeamsNotifications, { signal })).settings);
  };

  #show(settings: TeamsNotificationSettings) {
    this.settings = { ...this.settings, ...settings };
    this.events = settings.event_types;
    this.workflowUrl = '';
    this.#changes.start();
  }

  choose = (event: TeamsEvent, isWanted: boolean) =>
    (this.events = isWanted ? [...this.events, event] : this.events.filter((other) => other !== event));

  save = async (enabled = this.settings?.enabled ?? false) => {
    if (this.isSaving) return;
    this.isSaving = true;
    this.addressFault = '';
    try {
      const { settings } = await apiClient.call(saveTeamsNotifications, {
        body: { enabled, workflow_url: this.workflowUrl.trim(), event_types: this.events }
      });
      this.#show(settings);
      this.test = 'idle';
      reportSuccess('microsoft365.teamsSaved');
    } catch (error) {
      if (refusedField(error) === 'workflow_url') this.addressFault = failureText(error, microsoftFailures);
      else reportUnsaved('microsoft365.teamsSaveError', error);
    } finally {
      this.isSaving = false;
    }
  };

  runTest = async () => {
    if (this.test === 'testing') return;
    this.test = 'testing';
    try {
      const { settings } = await apiClient.call(testTeamsNotifications);
      this.settings = { ...this.settings, ...settings };
      this.test = settings.fault ? 'error' : 'success';
    } catch (error) {
      this.test = 'idle';
      reportFailedDeed('microsoft365.teamsTestError', error, microsoftFailures);
    }
  };
}
