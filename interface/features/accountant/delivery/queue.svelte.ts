/*
 * Keeps the list of items on their way to the accountant, the ticked ones and the user's decisions
 * about them. Items of each loaded page are remembered by id; the selection, the question before
 * sending and the sending itself all read from there, not from the visible page. Whether an item
 * may be sent depends on the item and on its rule in the center, so after a decision or a sending
 * both are loaded again.
 */
import { SvelteMap } from 'svelte/reactivity';
import {
  actOnDeliveryItem,
  listDeliveryItems,
  sendDeliveryItems,
  type AccountantReviewItem,
  type AccountantReviewStatus
} from '#contract/accountant-delivery.ts';
import type { IconName } from '#components/icons.ts';
import type { RowId } from '#components/table/cells.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { Action } from '#core/action.svelte.ts';
import { appEventBus } from '#core/app-events.svelte.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { Selection } from '#core/selection.svelte.ts';
import { openDelivered } from '../open-document.ts';
import type { DeliveryCenter } from './center.svelte.ts';
import { deliveryFailures } from './failures.ts';

type ItemAction = 'approve' | 'update_recipients' | 'exclude' | 'include' | 'retry';
type Sending = { ids: string[]; recipients: Record<string, string[]> };

/** What waits on its way to the accountant, and what the user decides about it. */
export class ReviewQueue {
  readonly list: ServerList<AccountantReviewItem, { status?: AccountantReviewStatus }>;
  /**
   * Asked through a function because `#seen` and `#center` are set only after this field.
   */
  readonly selection = new Selection<RowId>((id) => this.#maySend(id));
  readonly #center: DeliveryCenter;
  /** Ticked ones may stand on pages that were left. They go to the addresses that the user has seen. */
  readonly #seen = new SvelteMap<RowId, AccountantReviewItem>();
  /** What files contained when the user opened them: what came since, he hasn't looked through. */
  readonly #opened = new Map<string, string>();
  /**
   * One for the whole queue, not one for each sending.
   */
  readonly #operation = new Operation<Sending>();

  constructor(center: DeliveryCenter) {
    this.#center = center;
    this.list = new ServerList({
      noFilters: {},
      load: async ({ page, perPage, filters }, signal) => {
        const query = { page, per_page: perPage, ...filters };
        const { items, total } = (await apiClient.call(listDeliveryItems, { query, signal })).data;
        // Before the selection is checked, which must judge by the newest state of these items.
        for (const item of items) this.#seen.set(item.id, item);
        // Drops ticks of items that may no longer be sent. Those on other pages are judged by what
        // was last seen of them.
        this.selection.keepOnly(this.selection.ids.filter((id) => this.#maySend(id)));
        return { rows: items, total };
      }
    });
  }

  /**
   * Only a ready item with a name and unchanged recipients may go, and only while its rule is
   * switched on. An id that was never loaded fails, and so does an item whose rule the center
   * doesn't know.
   */
  #maySend(id: RowId) {
    const item = this.#seen.get(id);
    if (!item?.name || item.status !== 'ready' || item.recipients_changed) return false;
    return this.#center.ruleOf(item)?.is_enabled === true;
  }

  /**
   * Ids without a remembered item are left out.
   */
  #chosen = () => this.selection.ids.flatMap((id) => this.#seen.get(id) ?? []);

  look = (item: AccountantReviewItem) => {
    if (!item.name) return;
    // Approval later sends this revision, not the listed one. If the file was opened at revision A
    // and the list has since brought B, A is sent, and so the newer content isn't approved unseen.
    this.#opened.set(item.id, item.revision);
    void openDelivered(item);
  };

  changed = async () => {
    appEventBus.publish('delivery:changed');
    // Together, as neither load needs the other; if one fails, the whole fails, and callers that
    // don't mind catch it.
    await Promise.all([this.#center.load(), this.list.load()]);
  };

  /**
   * Makes the action for one decision. The bodies differ: an approval carries the recipients and
   * the revision, `update_recipients` the version of the rule, the others nothing but the action.
   */
  #decision(action: ItemAction, label: PlainMessageKey, icon: IconName) {
    return new Action<AccountantReviewItem>({
      label,
      icon,
      failed: 'accountantCenter.saveFailed',
      failures: deliveryFailures,
      run: async (item) => {
        const rule = this.#center.ruleOf(item);
        try {
          await apiClient.call(actOnDeliveryItem, {
            params: { deliveryItemId: item.id },
            body: {
              action,
              ...(action === 'approve' && {
                recipients: item.recipients,
                revision: this.#opened.get(item.id) ?? item.revision
              }),
              ...(action === 'update_recipients' && { rule_version: rule?.version })
            }
          });
        } finally {
          // Forgotten after a failure, too: unless the user opens the file again, the next
          // approval goes by the revision in the list.
          this.#opened.delete(item.id);
          // A refusal says that the user has seen something else than there is.
          await this.changed().catch(() => {});
        }
      }
    });
  }

  readonly approve = this.#decision('approve', 'accountantCenter.approve', 'lucide:check');
  readonly updateRecipients = this.#decision(
    'update_recipients',
    'accountantCenter.updateRecipients',
    'lucide:arrow-right'
  );
  readonly exclude = this.#decision('exclude', 'accountantCenter.exclude', 'lucide:ban');
  readonly include = this.#decision('include', 'accountantCenter.include', 'lucide:undo-2');
  readonly retry = this.#decision('retry', 'accountantCenter.retry', 'lucide:refresh-cw');

  /** Whatever has kept them from being sent: the list must say how they stand. */
  sendChosen = async () => {
    if (!(await this.#send.start())) await this.changed().catch(() => {});
  };

  /**
   * Must stand below `changed`, which is read here while the fields are being set.
   */
  readonly #send = new Action({
    label: 'accountantCenter.sendNow',
    icon: 'lucide:send',
    question: () => {
      const chosen = this.#chosen();
      // Each address is named once for the question: items for A and B and for B alone give "A,
      // B". What is sent keeps the recipients of each item apart.
      const recipients = [...new Set(chosen.flatMap((item) => item.recipients))].join(', ');
      return {
        title: translate('accountantCenter.sendQuestion', { values: { count: chosen.length } }),
        message: translate('accountantCenter.sendConfirm', { values: { recipients } })
      };
    },
    // The service may queue fewer than were chosen: with 5 ticked and 3 queued, the text for a
    // part is used.
    success: ({ sent, count }: { sent: number; count: number }) =>
      sent === count
        ? translate('accountantCenter.queued', { values: { count } })
        : translate('accountantCenter.partlySent', { values: { sent, count } }),
    failed: 'accountantCenter.sendFailed',
    failures: deliveryFailures,
    run: async () => {
      const chosen = this.#chosen();
      // Recipients are keyed by item id, as two items may go to different addresses.
      const sending = {
        ids: chosen.map(({ id }) => id),
        recipients: Object.fromEntries(chosen.map(({ id, recipients }) => [id, recipients]))
      };
      const { data } = await this.#operation.send(sending, (sent, operation_id) =>
        apiClient.call(sendDeliveryItems, { body: { ...sent, operation_id } })
      );
      // Reached only after an answer: when sending fails, the ticks stay for another try.
      this.selection.clear();
      return { sent: data.queued, count: chosen.length };
    },
    refreshes: this.changed
  });
}
