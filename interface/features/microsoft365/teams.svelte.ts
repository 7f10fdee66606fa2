import {
  getTeamsNotifications,
  saveTeamsNotifications,
  testTeamsNotifications,
  type TeamsEvent,
  type TeamsNotificationSettings
} from '#contract/microsoft365.ts';
import { codeOf, failureText, refusedField, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { microsoftFailures } from './failures.ts';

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

  readonly #own = new OwnChanges<{ events: TeamsEvent[]; workflowUrl: string }, TeamsNotificationSettings>({
    read: async () => (await apiClient.call(getTeamsNotifications)).settings,
    formOf: ({ event_types: events }) => ({ events, workflowUrl: '' }),
    labels: { events: 'microsoft365.eventsTitle', workflowUrl: 'microsoft365.workflowUrl' },
    written: () => ({ events: this.events, workflowUrl: this.workflowUrl }),
    fill: (form) => Object.assign(this, form),
    started: (settings) => {
      this.settings = settings;
      this.#changes.start();
    }
  });

  load = async (signal?: AbortSignal) => {
    const { settings } = await apiClient.call(getTeamsNotifications, { signal });
    this.settings = settings;
    this.#fill(settings);
    this.#changes.start();
    this.#own.start();
  };

  #fill({ event_types: events }: TeamsNotificationSettings) {
    this.events = events;
    this.workflowUrl = '';
  }

  choose = (event: TeamsEvent, isWanted: boolean) =>
    (this.events = isWanted ? [...this.events, event] : this.events.filter((other) => other !== event));

  save = async (enabled = this.settings?.enabled ?? false) => {
    if (this.isSaving || !this.settings) return;
    this.isSaving = true;
    this.addressFault = '';
    const sent = this.#changes.written();
    try {
      const body = {
        enabled,
        workflow_url: this.workflowUrl.trim(),
        event_types: this.events,
        version: this.settings.version
      };
      const { settings } = await whileSaving(apiClient.call(saveTeamsNotifications, { body }));
      this.settings = { ...this.settings, ...settings };
      this.#changes.settle(sent, () => {
        this.#fill(settings);
        this.#own.start();
      });
      this.test = 'idle';
      reportSuccess('microsoft365.teamsSaved');
    } catch (error) {
      // What a colleague has saved comes into the form, and the next try counts.
      if (codeOf(error) === 'VERSION_CONFLICT') await this.#own.catchUp('', error);
      if (refusedField(error) === 'workflow_url') this.addressFault = failureText(error, microsoftFailures);
      else reportFailedDeed('microsoft365.teamsSaveError', error, microsoftFailures);
    } finally {
      this.isSaving = false;
    }
  };

  runTest = async () => {
    if (this.test === 'testing') return;
    this.test = 'testing';
    try {
      const { settings } = await apiClient.call(testTeamsNotifications);
      // What a colleague has chosen meanwhile doesn't stand in this form yet.
      this.settings = { ...settings, version: this.settings?.version ?? settings.version };
      this.test = settings.fault ? 'error' : 'success';
    } catch (error) {
      this.test = 'idle';
      reportFailedDeed('microsoft365.teamsTestError', error, microsoftFailures);
    }
  };
}
