/*
 * Keeps the webhook addresses, the form that creates or changes one, and the log of deliveries
 * made to them. Switching, deleting and saving all end in a reload of the list, so that the next
 * change starts from the version then stored. The deliveries are read piece by piece under the
 * current filters; a row still under way is polled until it settles, the looks run out or the page
 * is left. Whoever leaves the page has to call stop, since the polling runs on timers.
 */
import {
  createWebhook,
  deleteWebhook,
  getWebhookDelivery,
  listWebhookDeliveries,
  listWebhookEvents,
  listWebhooks,
  resendWebhookDelivery,
  updateWebhook,
  type deliveryStatuses,
  type WebhookDeliveryRow,
  type WebhookEndpoint,
  type WebhookEvent
} from '#contract/webhooks.ts';
import type { Answer } from '#contract/endpoint.ts';
import { GrowingList } from '#components/table/growing-list.svelte.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { apiFailures } from './failures.ts';
import { shortAddress } from './words.ts';

type Listed = Answer<typeof listWebhooks>;

/** The addresses that hear of the company's events. */
export class Webhooks {
  /** Missing until the first answer. */
  endpoints = $state.raw<WebhookEndpoint[]>();
  /**
   * Empty at first, so that its fields read as undefined until the list has been loaded.
   */
  meta = $state.raw<Partial<Listed['meta']>>({});
  events = $state.raw<WebhookEvent[]>();
  readonly #requests = createRequestScope();

  /** They can be switched faster than they are loaded. */
  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const { webhooks, meta } = await apiClient.call(listWebhooks, { signal });
    // An answer overtaken by a later load is dropped, or a slow early one would put old switches
    // back on the page.
    if (!isCurrent()) return;
    this.endpoints = webhooks;
    this.meta = meta;
  };

  loadEvents = async (signal?: AbortSignal) => {
    const { events } = await apiClient.call(listWebhookEvents, { signal });
    // The answer holds objects; just the names are kept, as an address lists its events by name.
    this.events = events.map(({ name }) => name);
  };

  /** What was changed stays changed, whether or not the list can be loaded again. */
  reload = () => this.load().catch((error: unknown) => reportFailure(error));

  /**
   * Reads the list as it stands now. An id that isn't in it, or a list not yet loaded, counts as
   * on.
   */
  isOn = (webhookId: string) => this.endpoints?.find(({ id }) => id === webhookId)?.is_active ?? true;

  /**
   * Sends the address back whole with nothing but is_active replaced, together with the version
   * that was read.
   */
  turn = async ({ id: webhookId, url, description, events, version }: WebhookEndpoint, isOn: boolean) => {
    try {
      await apiClient.call(updateWebhook, {
        params: { webhookId },
        body: { url, description, events, is_active: isOn, version }
      });
    } catch (error) {
      reportFailure(error, apiFailures);
    }
    // Runs after a failure too, so that the switch shows what the service holds and not what was
    // clicked.
    await this.reload();
  };

  readonly remove = new Action<Pick<WebhookEndpoint, 'id' | 'url'>>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ url }) => ({
      title: translate('api.deleteWebhookQuestion', { values: { address: shortAddress(url) } }),
      message: translate('api.deleteWebhookText'),
      danger: true
    }),
    success: 'api.webhookDeleted',
    run: ({ id: webhookId }) => apiClient.call(deleteWebhook, { params: { webhookId } }),
    refreshes: () => this.reload()
  });
}

/** Without an id it is new. */
type WebhookForm = Pick<WebhookEndpoint, 'id' | 'url' | 'description' | 'events' | 'is_active'> & {
  /**
   * Left out for a new address; an update sends back the one that was read.
   */
  version?: number;
};
/**
 * The empty id makes the form create instead of update. The url is a mere beginning: with nothing
 * after the slashes isAddress refuses it.
 */
export const newWebhook: WebhookForm = {
  id: '',
  url: 'https://',
  description: '',
  events: [],
  is_active: true
};

const isAddress = (text: string) => /^https?:\/\/[^/\s]+/.test(text) && URL.canParse(text);

export const webhookForm = (webhooks: Webhooks) =>
  new DialogForm<WebhookForm>(newWebhook, {
    // Names one fault at a time, the address before the events; without a fault the result is
    // undefined.
    findFault: ({ url, events }) => {
      if (!isAddress(url.trim())) return { field: 'url', text: 'api.urlWrong' };
      if (events.length === 0) return { field: 'events', text: 'api.eventRequired' };
    },
    // The id decides between update and creation, and the version goes along with an update alone.
    // The url is trimmed here as in findFault, so what is sent is what was tested.
    send: ({ id, version, url, description, events, is_active }, operation_id) => {
      const body = { url: url.trim(), description, events, is_active, operation_id };
      return id
        ? apiClient.call(updateWebhook, { params: { webhookId: id }, body: { ...body, version } })
        : apiClient.call(createWebhook, { body });
    },
    failures: apiFailures,
    done: () => {
      reportSuccess('api.webhookSaved');
      return webhooks.reload();
    },
    record: {
      // Finds the stored state by searching a freshly loaded list; undefined if the address has
      // been deleted meanwhile.
      read: async ({ id }) => {
        const { webhooks: all } = await apiClient.call(listWebhooks);
        return all.find((webhook) => webhook.id === id);
      },
      labels: { url: 'api.url', description: 'api.description', events: 'api.events' }
    }
  });

/**
 * An empty string stands for no restriction.
 */
type Filters = { status: '' | (typeof deliveryStatuses)[number]; event: '' | WebhookEvent };

/** When it is looked whether a notice that was sent again has arrived, in seconds; of an open one also later. */
const looks = [1, 2, 4, 8];
/**
 * The pauses above add up to 15 seconds; after them a row that is still open is looked at every
 * ten seconds.
 */
const laterLooks = 10;

/** What the addresses were told, the newest first. */
export class Deliveries {
  today = $state.raw<Answer<typeof listWebhookDeliveries>['today']>();
  filters = $state.raw<Filters>({ status: '', event: '' });

  readonly list = new GrowingList<WebhookDeliveryRow>({
    load: async (after, signal) => {
      // Read when the request is made, so filters have to be set before the list is loaded.
      const { status, event } = this.filters;
      const answer = await apiClient.call(listWebhookDeliveries, {
        query: { status: status || undefined, event: event || undefined, after },
        signal
      });
      this.today = answer.today;
      // The id of the last row marks where the next piece begins, and null ends the list. This
      // relies on has_more coming with at least one row.
      return { rows: answer.deliveries, next: answer.has_more ? answer.deliveries.at(-1)!.id : null };
    }
  });

  readonly isNarrowed = $derived(this.filters.status !== '' || this.filters.event !== '');
  /**
   * Set by stop and not taken back, so a stopped instance can't be used for following again.
   */
  #isLeft = false;

  /**
   * The row as it was opened or last followed; it serves when the list no longer holds it.
   */
  #opened = $state.raw<WebhookDeliveryRow>();
  /** The one beside the list, also where a filter has taken it from there. */
  readonly opened = $derived(this.#opened && (this.#listed(this.#opened.id) ?? this.#opened));

  open = (row: WebhookDeliveryRow) => {
    this.#opened = row;
    // A row with any other status is taken as settled and isn't polled.
    if (row.status === 'pending' || row.status === 'retrying') void this.#follow(row.id);
  };
  close = () => (this.#opened = undefined);
  #listed(id: string) {
    return this.list.rows.find((row) => row.id === id);
  }

  /**
   * The filters given are merged into the others, so changing the status keeps the chosen event.
   */
  narrow = (filters: Partial<Filters>) => {
    this.filters = { ...this.filters, ...filters };
    return this.list.load();
  };

  readonly resend = new Action<string>({
    label: 'api.resend',
    icon: 'lucide:send',
    success: 'api.resent',
    failed: 'api.notResent',
    failures: apiFailures,
    run: (id) => apiClient.call(resendWebhookDelivery, { params: { webhookDeliveryId: id } }),
    // Its button is free at once.
    refreshes: (id) => void this.#follow(id)
  });

  /**
   * Looks at once and then after each pause. A row that isn't open is loaded about 0, 1, 3 and 7
   * seconds after the start, not counting the time of the requests.
   */
  async #follow(id: string) {
    const isOpen = () => this.#opened?.id === id;
    for (let look = 0; look < looks.length || isOpen(); look += 1) {
      await this.list.load({ quietly: true });
      // A filter may keep the row out of the list. It is then read by itself if it is open;
      // otherwise row is undefined and the loop ends below.
      const row = this.#listed(id) ?? (isOpen() ? await this.#read(id) : undefined);
      // Asked again after the waiting: another row may have been opened meanwhile, and this one
      // must not replace it.
      if (isOpen()) this.#opened = row;
      // A pending row is followed whether it is open or not, a retrying one only while it is open.
      if (row?.status !== 'pending' && !(row?.status === 'retrying' && isOpen())) return;
      await new Promise((resolve) => setTimeout(resolve, (looks[look] ?? laterLooks) * 1000));
      // The page may have been left during the pause, and then nothing more is loaded.
      if (this.#isLeft) return;
    }
  }

  /** Without an answer it stands as it was. */
  #read = (id: string): Promise<WebhookDeliveryRow | undefined> =>
    apiClient.call(getWebhookDelivery, { params: { webhookDeliveryId: id } }).catch(() => this.#opened);

  /**
   * Stopping the list alone would not do: a #follow in its pause would wake up and load it again.
   */
  stop = () => {
    this.#isLeft = true;
    this.list.stop();
  };
}
