/*
 * Keeps the records of disposal and the wizard that makes a new one out of expired entries. The
 * wizard asks for the years, gathers the entries of the first one, lets the user tick them and
 * sends the ticked ids with the record's form. It holds the same list of records as the page, so a
 * finished wizard announces the change and reloads that list. Each new question in the wizard
 * aborts the one before, and an aborted one writes nothing, not even a failure.
 */
import {
  addDisposal,
  deleteDisposal,
  disposeOfEntries,
  editDisposal,
  listDisposalEntries,
  listDisposals,
  listExpiredEntries,
  listExpiredYears,
  type ArchiveBookEntry,
  type Zapisnik,
  type ZapisnikForm
} from '#contract/archive-books.ts';
import { Action } from '#core/action.svelte.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { codeOf, reportFailedDeed } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import type { DisposalRecord } from '#pdf-templates/registry-record.ts';
import { companyOnPaper } from '../company-on-paper.ts';
import { archiveFailures } from '../failures.ts';
import { zapisnikItemRow } from './printed.ts';

export type RecordForm = Record<'broj' | 'datum' | 'osnov' | 'potpisnik' | 'napomena', string>;

export const newRecord = (): RecordForm => ({
  broj: '',
  datum: localDay(),
  osnov: '',
  potpisnik: '',
  napomena: ''
});

/**
 * Both the edit dialog and the wizard send their form through here, so a number is trimmed and an
 * empty note becomes null in either case.
 */
const bodyOf = ({ broj, datum, osnov, potpisnik, napomena }: RecordForm): ZapisnikForm => ({
  broj: broj.trim(),
  datum,
  osnov,
  potpisnik,
  napomena: napomena || null
});

/**
 * Reports one fault at a time, the number before the date. A number of spaces alone counts as
 * empty, since it would be trimmed to nothing on sending.
 */
const findFault = ({ broj, datum }: RecordForm) => {
  if (!broj.trim()) return { field: 'broj', text: 'forms.checkHighlighted' } as const;
  return datum ? undefined : ({ field: 'datum', text: 'forms.checkHighlighted' } as const);
};

/** What stands on the printed record. */
export async function paperOf(zapisnik: ZapisnikForm, items: ArchiveBookEntry[]): Promise<DisposalRecord> {
  // Throws when the company's data can't be had, so no record is built without its company.
  const { name, pib, mb, address, city, zip } = await companyOnPaper();
  return {
    company: { name, pib, mb, address, city, zip },
    place: city,
    zapisnik,
    items: items.map(zapisnikItemRow)
  };
}

/** What the company took out of its archive, on record. */
export class Disposals {
  /** Missing until the first answer. */
  records = $state.raw<Zapisnik[]>();

  load = async (signal?: AbortSignal) => {
    this.records = await apiClient.call(listDisposals, { signal });
  };

  /**
   * Waits for the new list, so whoever awaits it goes on with the records already up to date.
   */
  changed = async () => {
    notifySettingsChanged('zapisnici');
    await this.load();
  };

  readonly delete = new Action<Zapisnik>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ broj }) => ({
      title: translate('confirm.deleteTitle'),
      message: `${translate('confirm.deleteMessage')} (${broj})`,
      tone: 'danger'
    }),
    run: ({ id }) => apiClient.call(deleteDisposal, { params: { recordId: id } }),
    success: 'success.deleted',
    failures: archiveFailures,
    // The record is taken out of the list at hand without asking the server again. If the list
    // hasn't come yet, it stays missing.
    refreshes: ({ id }) => {
      this.records = this.records?.filter((record) => record.id !== id);
      notifySettingsChanged('zapisnici');
    }
  });

  readonly print = new Action<Zapisnik>({
    label: 'zapisnici.print',
    icon: 'lucide:file-down',
    // The entries are fetched at the moment of printing, as a record in the list doesn't bring
    // them along.
    run: async (record) => {
      const items = await apiClient.call(listDisposalEntries, { params: { recordId: record.id } });
      await coreApi.exportZapisnikPdf(await paperOf(record, items));
    }
  });

  /**
   * An empty id means a new record: it decides between adding and editing, and later which success
   * is reported.
   */
  readonly editing = new DialogForm<RecordForm & { id: string; version?: number }>(
    { id: '', ...newRecord() },
    {
      findFault,
      // The id and version are split off from the form's own fields; the version is sent only with
      // an edit.
      send: ({ id, version, ...form }, operation_id) => {
        const body = { ...bodyOf(form), operation_id };
        return id
          ? apiClient.call(editDisposal, { params: { recordId: id }, body: { ...body, version } })
          : apiClient.call(addDisposal, { body });
      },
      failures: archiveFailures,
      done: ({ id }) => {
        reportSuccess(id ? 'success.updated' : 'success.added');
        return this.changed();
      },
      record: {
        // Looks the record up in a fresh list and gives undefined if it is no longer there. A null
        // note becomes an empty string, which is what the form holds.
        read: async ({ id }) => {
          const record = (await apiClient.call(listDisposals)).find((known) => known.id === id);
          return record && { ...record, napomena: record.napomena ?? '' };
        },
        labels: {
          broj: 'zapisnici.number',
          datum: 'zapisnici.date',
          osnov: 'zapisnici.basis',
          potpisnik: 'zapisnici.signer',
          napomena: 'zapisnici.note'
        }
      }
    }
  );
}

/** Gathers the expired entries of one year's book, and puts them on a record. */
export class DisposalWizard {
  /** The years whose books have expired entries; missing until the first answer. */
  years = $state.raw<number[]>();
  year = $state<number>();
  /** Missing while those of another year are on their way. */
  items = $state.raw<ArchiveBookEntry[]>();
  /**
   * Ids only, so the ticks can be compared with a newly loaded list of entries.
   */
  chosen = $state.raw<string[]>([]);
  step = $state<'items' | 'record'>('items');
  readonly record: DialogForm<RecordForm>;
  readonly disposals: Disposals;
  /**
   * Shared by opening and gathering: it belongs to the latest question of either kind.
   */
  #asked?: AbortController;

  /**
   * An id that isn't among the loaded entries drops out here, and nothing is chosen while the
   * entries are missing.
   */
  readonly chosenItems = $derived((this.items ?? []).filter(({ id }) => this.chosen.includes(id)));

  constructor(disposals: Disposals) {
    this.disposals = disposals;
    this.record = new DialogForm(newRecord(), {
      findFault,
      send: (form, operation_id) =>
        apiClient
          .call(disposeOfEntries, {
            body: {
              ...bodyOf({ ...form, osnov: form.osnov || translate('zapisnici.osnovDefault') }),
              item_ids: this.chosen,
              operation_id
            }
          })
          .catch(async (error: unknown) => {
            // The entries are brought up to date before the error goes on, so the form still
            // fails, but the ticks are already right when the user sees it. Rethrowing matters:
            // without it the save would count as done.
            if (this.year && codeOf(error) === 'HAS_RECORD') await this.#leaveOutTaken(this.year);
            throw error;
          }),
      failures: archiveFailures,
      done: () => {
        reportSuccess(translate('zapisnici.wizardSuccess', { values: { count: this.chosen.length } }));
        return disposals.changed();
      }
    });
  }

  /**
   * Clears what an earlier use left behind before it asks for anything, and fills in the default
   * basis for the user to change.
   */
  open = async () => {
    this.step = 'items';
    this.years = undefined;
    this.items = undefined;
    this.chosen = [];
    this.record.open({ ...newRecord(), osnov: translate('zapisnici.osnovDefault') });
    // Opened once more, it must not be filled again over what the user has chosen.
    this.#asked?.abort();
    const { signal } = (this.#asked = new AbortController());
    try {
      const years = await apiClient.call(listExpiredYears, { signal });
      // An answer may already be on its way when the question is aborted, so it is checked again
      // after the wait.
      if (signal.aborted) return;
      this.years = years;
      // No years means an empty list rather than a missing one, which would look as if entries
      // were still coming. Otherwise gathering takes over with a controller of its own; aborting
      // this one does no harm, as its answer is here.
      if (years[0] === undefined) this.items = [];
      else await this.gather(years[0]);
    } catch (error) {
      if (signal.aborted) return;
      // Empty lists end the waiting after a failure too.
      this.years = [];
      this.items = [];
      reportFailedDeed('errors.loadingData', error);
    }
  };

  /** Nothing of another year stays ticked, whichever answer comes first. */
  gather = async (year: number) => {
    this.#asked?.abort();
    const { signal } = (this.#asked = new AbortController());
    this.year = year;
    this.items = undefined;
    this.chosen = [];
    try {
      const items = await apiClient.call(listExpiredEntries, { query: { year }, signal });
      if (signal.aborted) return;
      this.items = items;
      // A condition must be looked into by a person first: what was destroyed is gone.
      this.chosen = items.filter((item) => item.rok_cuvanja_tip !== 'UNTIL_CONDITION').map(({ id }) => id);
    } catch (error) {
      if (signal.aborted) return;
      this.items = [];
      reportFailedDeed('errors.loadingData', error);
    }
  };

  /** A colleague has put some of the entries on a record meanwhile. */
  async #leaveOutTaken(year: number) {
    // The new entries must be set first: the chosen ones are derived from them, so the next line
    // keeps just the ticks that still have an entry. With a, b and c ticked and b taken, a and c
    // remain.
    this.items = await apiClient.call(listExpiredEntries, { query: { year } });
    this.chosen = this.chosenItems.map(({ id }) => id);
  }

  /**
   * The given ids are removed first in both cases, so ticking one twice doesn't double it: a and
   * b, with b and c ticked, become a, b and c.
   */
  choose = (ids: string[], isChosen: boolean) => {
    const others = this.chosen.filter((id) => !ids.includes(id));
    this.chosen = isChosen ? [...others, ...ids] : others;
  };
}
