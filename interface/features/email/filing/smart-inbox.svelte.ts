/*
 * Holds a list of mailed documents, one status at a time, and the actions that approve or reject
 * them. Rows arrive through the growing list, whose loader also brings the number for each status.
 * Each action sends ids, takes what the service reports as done out of the rows, and then reloads
 * quietly in the background. When the call itself fails, the same quiet reload is started and the
 * error goes on to the action.
 */
import {
  approveSmartInboxItems,
  listSmartInboxItems,
  rejectSmartInboxItems,
  type SmartInboxItem,
  type SmartInboxStatus
} from '#contract/email-rules.ts';
import { GrowingList } from '#components/table/growing-list.svelte.ts';
import { Action } from '#core/action.svelte.ts';
import { failureText, type FailureTexts, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Selection } from '#core/selection.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { emailFailures } from '../failures.ts';

/**
 * The spread comes first, so the keys below replace those of the same name in the shared texts.
 * Four of the codes end in one and the same text.
 */
export const filingFailures = {
  ...emailFailures,
  FORBIDDEN: 'features.smartInbox.folderGone',
  IN_TRASH: 'features.smartInbox.folderGone',
  NOT_FOUND: 'features.smartInbox.folderGone',
  PROTECTED_DRIVE: 'features.smartInbox.folderGone',
  FOLDER_REQUIRED: 'features.smartInbox.chooseFolder'
} satisfies FailureTexts;

/** The documents that came by mail, on their way into the drive. */
export class SmartInbox {
  status = $state<SmartInboxStatus>('pending');
  counts = $state.raw<Record<SmartInboxStatus, number>>();
  readonly selection = new Selection<string | number>();

  readonly list = new GrowingList<SmartInboxItem>({
    load: async (cursor, signal) => {
      const { items, next_cursor, counts } = await apiClient.call(listSmartInboxItems, {
        query: { status: this.status, cursor },
        signal
      });
      // The counts live outside the list, so an aborted answer has to be kept from overwriting
      // them here.
      if (!signal.aborted) this.counts = counts;
      return { rows: items, next: next_cursor };
    }
  });

  /**
   * Looks only among the loaded rows; a ticked id without a row doesn't count.
   */
  readonly ticked = $derived(this.list.rows.filter(({ id }) => this.selection.has(id)));
  /** Each goes into its own folder, so all of them must have one. */
  readonly canSaveTicked = $derived(
    this.ticked.length > 0 && this.ticked.every((item) => item.suggested_folder_id)
  );

  show = (status: SmartInboxStatus) => {
    // Set before the load, because the loader reads the status when it runs. Emptying the rows
    // keeps documents of the former status from standing under the new one.
    this.status = status;
    this.selection.clear();
    this.list.rows = [];
    this.list.isLoading = true;
    return this.list.load();
  };

  /** The documents for which the user chooses a folder. */
  choosingFor = $state.raw<SmartInboxItem[]>();

  readonly save = this.#saving('features.smartInbox.save', 'lucide:check', (item: SmartInboxItem) =>
    this.#approve([item])
  );
  /**
   * The ticked rows are read when the action runs, not when this field is set up.
   */
  readonly saveTicked = this.#saving<void>('features.smartInbox.saveSuggested', 'lucide:folder-check', () =>
    this.#approve(this.ticked)
  );
  readonly saveInto = this.#saving(
    'features.smartInbox.saveHere',
    'lucide:folder-check',
    (folderId: string) => this.#approve(this.choosingFor ?? [], folderId)
  );
  readonly reject = this.#rejecting((item: SmartInboxItem) => [item]);
  readonly rejectTicked = this.#rejecting<void>(() => this.ticked);

  #saving<Subject>(
    label: PlainMessageKey,
    icon: `lucide:${string}`,
    run: (subject: Subject) => Promise<SmartInboxItem[]>
  ) {
    return new Action<Subject, SmartInboxItem[]>({
      label,
      icon,
      failed: 'features.smartInbox.notSaved',
      failures: filingFailures,
      success: (items) =>
        items.length === 1
          ? translate('features.smartInbox.savedAt', { values: { path: items[0]!.filed_path } })
          : translate('features.smartInbox.savedMany', { values: { count: items.length } }),
      run
    });
  }

  #rejecting<Subject>(itemsOf: (subject: Subject) => SmartInboxItem[]) {
    return new Action<Subject, number>({
      label: 'features.smartInbox.reject',
      icon: 'lucide:x',
      failed: 'features.smartInbox.notRejected',
      success: (count) => translate('features.smartInbox.rejectedMany', { values: { count } }),
      run: async (subject) => {
        const ids = itemsOf(subject).map(({ id }) => id);
        const { items } = await this.#orLookAgain(
          apiClient.call(rejectSmartInboxItems, { body: { ids, operation_id: crypto.randomUUID() } })
        );
        this.#settle(items);
        return items.length;
      }
    });
  }

  /** Into the folder that is suggested for each, or all into one. What fails stays in the list. */
  async #approve(asked: SmartInboxItem[], folderId?: string) {
    const ids = asked.map(({ id }) => id);
    const { items, failed } = await this.#orLookAgain(
      apiClient.call(approveSmartInboxItems, {
        body: { ids, folder_id: folderId, operation_id: crypto.randomUUID() }
      })
    );
    this.#settle(items);
    const [first] = failed;
    // With three asked, two saved and one failed, this line passes: the failure is reported below
    // and the two are returned. With none saved, the first failure's fields are copied onto the
    // error, so the action fails with that reason.
    if (first && items.length === 0) throw Object.assign(new Error('Nothing was saved'), first);
    if (first) {
      reportError({
        text: translate('features.smartInbox.someNotSaved', { values: { count: failed.length } }),
        details: failureText(first, filingFailures)
      });
    }
    return items;
  }

  /** It may have been done although the answer was lost: the list then shows it. */
  #orLookAgain<Answer>(call: Promise<Answer>) {
    return call.catch((error: unknown) => {
      // Not awaited, so the error reaches the action without waiting for the list.
      void this.list.load({ quietly: true });
      throw error;
    });
  }

  /** What is done leaves the list at once; the numbers and further rows come behind. */
  #settle(items: SmartInboxItem[]) {
    // Only items whose new status differs from the shown one leave: under 'pending', one that
    // comes back still 'pending' keeps its row.
    const done = new Set(items.filter(({ status }) => status !== this.status).map(({ id }) => id));
    this.list.rows = this.list.rows.filter(({ id }) => !done.has(id));
    // Must follow the filter, since the rows that are left decide which ticks stay.
    this.selection.keepOnly(this.list.rows.map(({ id }) => id));
    void this.list.load({ quietly: true });
  }
}
