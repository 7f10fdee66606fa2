/*
 * Holds the list of signatures that will lapse, narrows and orders it for the screen, and runs
 * renewals or fresh signings over the ticked rows. A run takes its rows one after another and
 * notes each outcome in `progress` under the row's id, while `isBusy` turns away a second run.
 * Errors end in `#work`, which turns them into a label and a reason, so one bad file doesn't stop
 * the others. Each run ends with a reload that drops finished notes and keeps the failures.
 */
import { isAxiosError } from 'axios';
import { listExpiringSignatures, type ExpiringSignature } from '#contract/archive-signatures.ts';
import type { SigningCertificate } from '#contract/signer.ts';
import { codeOf, failureReason, reportFailedDeed, type FailureTexts } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Selection } from '#core/selection.svelte.ts';
import { signingFailures } from '#core/signing-failures.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { foldLetters } from '#domain/search-text.ts';
import { isRevisionConflict } from '#features/documents/index.ts';
import { bucketOf, bucketOfPreset, timelineOf, type SignatureExpiryBucket } from './buckets.ts';
import { renewTimestamp, signAgain } from './renewal.ts';

/** How a row fares while files are renewed one after another. */
export type Progress = 'waiting' | 'renewing' | 'renewed' | Failure;
/**
 * The one object among the `Progress` values; `#reload` tells failures from the plain states by
 * that.
 */
type Failure = { label: string; reason: string };
export type CertificateRunResult = { success: number; failed: number; errors: string[] };

/** The company's signed documents, and what keeps their signatures provable. */
export class SignaturesMonitor {
  rows = $state.raw<ExpiringSignature[]>([]);
  /** Until the first answer; later the old rows stay while new ones come. */
  isLoading = $state(true);
  search = $state('');
  bucket = $state<SignatureExpiryBucket>('all');
  /** The row that a link pointed at. */
  focusedId = $state<string>();
  /**
   * Holds ids, not rows, so it survives a reload that replaces every row object.
   */
  readonly selection = new Selection<string | number>();

  isBusy = $state(false);
  done = $state(0);
  total = $state(0);
  progress = $state.raw<Record<string, Progress>>({});

  readonly isNarrowed = $derived(this.search.trim() !== '' || this.bucket !== 'all');
  readonly timeline = $derived(timelineOf(this.rows, localDay()));
  /**
   * Each word has to occur somewhere in the name, signer or place, in any order. An empty search
   * gives no words, and `every` on none is true, so only the bucket narrows then.
   */
  readonly shown = $derived.by(() => {
    const words = foldLetters(this.search).split(/\s+/).filter(Boolean);
    // `filter` makes a new array, so the sort below, which works in place, leaves `rows`
    // untouched. The sort is stable: apart from the focused row, the order stays as it came.
    const found = this.rows.filter((row) => {
      if (this.bucket !== 'all' && bucketOf(row.days_left) !== this.bucket) return false;
      const text = foldLetters(`${row.name} ${row.signer_name} ${row.place}`);
      return words.every((word) => text.includes(word));
    });
    // Who comes for one document finds it at the top, however long the list is.
    return found.sort(
      (one, other) => Number(other.id === this.focusedId) - Number(one.id === this.focusedId)
    );
  });
  /**
   * Taken from `rows`, not `shown`: a ticked row that the search hides is still renewed. Ids that
   * are no longer in the list drop out.
   */
  readonly selected = $derived(this.rows.filter(({ id }) => this.selection.has(id)));

  loadExpiringSignatures = async (signal?: AbortSignal) => {
    // A call that fails or is aborted throws before either assignment, so the old rows stay; the
    // caller has to handle the rejection.
    this.rows = await apiClient.call(listExpiringSignatures, { query: { days: 9999 }, signal });
    this.isLoading = false;
  };

  /** Answers whether the document that the link names is in the list. */
  applySignaturesPreset = (text: string | null, days: string | null, documentId: string | null) => {
    // What was searched for the last time would hide what the link is about.
    this.search = text ?? '';
    this.bucket = bucketOfPreset(days);
    if (!documentId) return false;
    // Ids are compared as text, so a numeric 42 matches "42". A missing id becomes an empty
    // string, which can't match, because an empty `documentId` has returned above.
    const row = this.rows.find(({ id, document_id, drive_node_id }) =>
      [id, document_id, drive_node_id].some((own) => String(own ?? '') === documentId)
    );
    // Where nothing matches, this also clears the focus that an earlier link had set.
    this.focusedId = row?.id;
    return row !== undefined;
  };

  showAll = () => {
    this.search = '';
    this.bucket = 'all';
  };

  /** Never fails: what went wrong stands in the row. */
  renewDocumentTimestamp = async (row: ExpiringSignature) =>
    (await this.#work(row, () => renewTimestamp(row))) === undefined;

  renewOne = async (row: ExpiringSignature) => {
    if (this.isBusy) return;
    // Set with no `await` after the check, so a second click can't slip in between.
    this.isBusy = true;
    this.#begin([row]);
    const isRenewed = await this.renewDocumentTimestamp(row);
    this.isBusy = false;
    if (isRenewed) toastStore.success(translate('signatures.renewed'));
    await this.#reload();
  };

  renewSelectedTimestamps = async () => {
    // Read once before the first `await`, so ticking rows during the run doesn't change what it
    // works on.
    const rows = this.selected;
    if (this.isBusy || rows.length === 0) return;
    this.isBusy = true;
    this.#begin(rows);
    let failures = 0;
    for (const row of rows) {
      if (!(await this.renewDocumentTimestamp(row))) failures += 1;
      // Failed rows count too, so `done` reaches `total` at the end of the run.
      this.done += 1;
    }
    this.isBusy = false;
    this.#report(rows.length, failures);
    this.selection.clear();
    await this.#reload();
  };

  signSelectedAgain = async (certificate: SigningCertificate): Promise<CertificateRunResult> => {
    const rows = this.selected;
    // Whoever calls during another run gets these zeros back, and nothing is signed.
    const result: CertificateRunResult = { success: 0, failed: 0, errors: [] };
    if (this.isBusy) return result;
    this.isBusy = true;
    this.#begin(rows);
    for (const row of rows) {
      // Calls `#work` directly because the caller needs the reason, not just whether it worked.
      const failure = await this.#work(row, () => signAgain(row, certificate));
      if (failure === undefined) result.success += 1;
      else {
        result.failed += 1;
        result.errors.push(`${row.name}: ${failure.reason}`);
      }
      this.done += 1;
    }
    this.isBusy = false;
    this.selection.clear();
    await this.#reload();
    return result;
  };

  #begin(rows: ExpiringSignature[]) {
    this.total = rows.length;
    this.done = 0;
    this.progress = Object.fromEntries(rows.map(({ id }) => [id, 'waiting' as const]));
  }

  /** Answers what went wrong, if anything did. */
  async #work({ id }: ExpiringSignature, work: () => Promise<unknown>): Promise<Failure | undefined> {
    // `progress` is raw state, which reacts to a new object but not to a changed key, hence the
    // copy.
    const note = (progress: Progress) => (this.progress = { ...this.progress, [id]: progress });
    note('renewing');
    try {
      await work();
      note('renewed');
      return undefined;
    } catch (error) {
      console.error('[potpisi]', id, error);
      const failure = describe(error);
      // A conflict is announced at once, besides the note in the row and any summary.
      if (isRevisionConflict(error)) toastStore.error(failure.reason);
      note(failure);
      return failure;
    }
  }

  #report(total: number, failures: number) {
    // With 3 files and 2 failures, one success remains and the partial message appears. An empty
    // run never gets here, so zero failures means that something was renewed.
    const successes = total - failures;
    if (failures === 0) {
      toastStore.success(`${translate('signatures.renewBulkSuccess')}: ${successes}/${total}`);
    } else if (successes === 0) {
      toastStore.error(translate('signatures.renewBulkFailed'));
    } else {
      toastStore.error(translate('signatures.renewBulkPartly', { values: { successes, total, failures } }));
    }
  }

  async #reload() {
    // A failed reload is reported and swallowed, so the notes below are tidied up either way.
    await this.loadExpiringSignatures().catch((error: unknown) =>
      reportFailedDeed('errors.loadingDocuments', error)
    );
    // A renewed row shows its new date by now; one that failed goes on saying why.
    this.progress = Object.fromEntries(
      Object.entries(this.progress).filter(([, progress]) => typeof progress === 'object')
    );
  }
}

/**
 * Adds the code that `renewTimestamp` throws when the signer gives none or only its general one.
 */
const renewalFailures = {
  ...signingFailures,
  RENEWAL_FAILED: 'signatures.renewalFailed'
} satisfies FailureTexts;

function describe(error: unknown): Failure {
  if (isRevisionConflict(error)) {
    return {
      label: translate('signatures.changedMeanwhile'),
      reason: translate('errors.contentRevisionConflict')
    };
  }
  // A plain error without a code, such as the one about needing the desktop, already carries text
  // to show. Server errors and coded ones get theirs from the table: TSA_UNREACHABLE shows the
  // timestamp text, not the signer's own message.
  const isExplained = !isAxiosError(error) && !codeOf(error) && error instanceof Error;
  return {
    label: translate('signatures.notRenewed'),
    reason: isExplained ? error.message : failureReason(error, renewalFailures)
  };
}
