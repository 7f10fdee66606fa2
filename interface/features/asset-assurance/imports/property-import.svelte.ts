import {
  largestImport,
  requiredImportFields,
  type ImportItem,
  type ImportRun,
  type dryRunImport,
  type inspectImport
} from '#contract/assurance-imports.ts';
import type { Answer } from '#contract/endpoint.ts';
import { codeOf, failureText, isCancelled, type FailureTexts, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { assetAssuranceClient as client, operationKey } from '../client.ts';
import { announcePortfolioChange } from '../frame/portfolios.svelte.ts';
import { guessMapping, type Mapping } from './columns.ts';

const failures: FailureTexts = {
  STALE_PREVIEW: 'assetAssurance.imports.errors.stale',
  VERSION_CONFLICT: 'assetAssurance.imports.errors.conflict',
  WRONG_MAPPING: 'assetAssurance.imports.errors.invalid',
  FILE_TOO_LARGE: 'assetAssurance.imports.errors.tooLarge',
  FILE_UNREADABLE: 'assetAssurance.imports.errors.unreadable',
  TABLE_EMPTY: 'assetAssurance.imports.errors.empty',
  TOO_MANY_ROWS: 'assetAssurance.imports.errors.tooManyRows'
};

const rowsAtOnce = 200;

/** One table on its way into a portfolio: its columns are matched, its lines looked at, and then it is taken in. */
export class PropertyImport {
  readonly #portfolioId: string;
  readonly #signal: AbortSignal;

  file = $state.raw<File>();
  source = $state('');
  inspection = $state.raw<Answer<typeof inspectImport>>();
  mapping = $state(guessMapping([]));
  preview = $state.raw<Answer<typeof dryRunImport>>();
  run = $state.raw<ImportRun>();
  items = $state.raw<ImportItem[]>([]);
  nextRow = $state(0);
  /** Of which outcome the rows are shown; all of them without one. */
  outcome = $state<ImportItem['outcome'] | ''>('');
  error = $state('');
  busy = $state<'inspecting' | 'previewing' | 'committing' | ''>('');
  isLoadingMore = $state(false);
  /** The user has matched columns by hand. */
  isMatched = $state(false);

  /** Columns of the table that belong to no field. */
  readonly leftOut = $derived(
    (this.inspection?.headers ?? []).filter(
      (header) => header && !Object.values(this.mapping).includes(header)
    )
  );
  readonly isCompleted = $derived(this.run?.status === 'completed');
  /** Names the import of this very preview: sent again after a lost answer, it is done once. */
  #commitKey = '';
  #choice = new AbortController();

  constructor(portfolioId: string, signal: AbortSignal) {
    [this.#portfolioId, this.#signal] = [portfolioId, signal];
  }

  async #work(busy: typeof this.busy, deed: (signal: AbortSignal) => Promise<void>) {
    if (this.busy) return;
    const signal = AbortSignal.any([this.#signal, this.#choice.signal]);
    [this.busy, this.error] = [busy, ''];
    try {
      await deed(signal);
    } catch (error) {
      if (!signal.aborted) this.error = failureText(error, failures);
      return error;
    } finally {
      if (!signal.aborted) this.busy = '';
    }
  }

  #refuse(text: PlainMessageKey) {
    this.error = translate(text);
  }

  /** Another file or source has other columns, and its lines mean something else. */
  choose(change: { file?: File; source?: string }) {
    // What is still asked about the other one would answer for this one.
    this.#choice.abort();
    this.#choice = new AbortController();
    this.busy = '';
    if (change.file) this.file = change.file;
    if (change.source !== undefined) this.source = change.source;
    this.inspection = undefined;
    this.isMatched = false;
    this.editMapping();
  }

  match(field: keyof Mapping, header: string) {
    if (this.mapping[field] === header) return;
    this.mapping[field] = header;
    this.isMatched = true;
    this.editMapping();
  }

  /** What was previewed is what is imported: with the columns the preview goes. */
  editMapping() {
    [this.preview, this.run, this.items, this.nextRow, this.outcome] = [undefined, undefined, [], 0, ''];
    this.error = '';
  }

  inspect = async () => {
    const [file, source] = [this.file, this.source.trim()];
    if (!file || !source) return this.#refuse('assetAssurance.imports.errors.fileAndSource');
    if (file.size > largestImport) return this.#refuse('assetAssurance.imports.errors.tooLarge');
    await this.#work('inspecting', async (signal) => {
      const inspection = await client.inspectImport(this.#portfolioId, file, source, { signal });
      this.inspection = inspection;
      this.source = inspection.source_system;
      this.mapping = guessMapping(inspection.headers);
      this.isMatched = false;
      this.editMapping();
    });
    if (this.inspection && !this.error && !this.#findFault()) await this.look();
  };

  #findFault(): PlainMessageKey | undefined {
    const chosen = Object.values(this.mapping).filter(Boolean);
    if (requiredImportFields.some((field) => !this.mapping[field]))
      return 'assetAssurance.imports.errors.requiredMapping';
    if (new Set(chosen).size < chosen.length) return 'assetAssurance.imports.errors.duplicateMapping';
  }

  /** What would become of each line. */
  look = async () => {
    const fault = this.#findFault();
    if (fault) return this.#refuse(fault);
    const mapping = Object.fromEntries(Object.entries(this.mapping).filter(([, header]) => header));
    await this.#work('previewing', async (signal) => {
      const preview = await client.dryRunImport(this.#portfolioId, this.file!, this.source.trim(), mapping, {
        signal
      });
      [this.preview, this.run] = [preview, preview.run];
      [this.items, this.nextRow, this.outcome] = [preview.items, preview.next_row, ''];
      this.#commitKey = operationKey('property-import');
    });
  };

  async #read(afterRow?: number) {
    const outcome = this.outcome || undefined;
    const run = this.run!;
    const page = await client.importItems(run.id, {
      afterRow,
      outcome,
      limit: rowsAtOnce,
      signal: this.#signal
    });
    // Meanwhile another preview may stand here, or other rows of it.
    if (this.run?.id !== run.id || outcome !== (this.outcome || undefined)) return;
    this.items = afterRow ? [...this.items, ...page.items] : page.items;
    [this.nextRow, this.run] = [page.next_row, page.run];
  }

  async #readRows(afterRow?: number) {
    this.isLoadingMore = true;
    this.error = '';
    try {
      await this.#read(afterRow);
    } catch (error) {
      if (!this.#signal.aborted && !isCancelled(error)) this.error = failureText(error, failures);
    } finally {
      this.isLoadingMore = false;
    }
  }

  showOnly = (outcome: typeof this.outcome) => {
    this.outcome = outcome;
    return this.#readRows();
  };
  loadMore = async () => {
    if (this.run && this.nextRow && !this.isLoadingMore) await this.#readRows(this.nextRow);
  };

  commit = async () => {
    const failure = await this.#work('committing', async (signal) => {
      const run = this.run;
      if (!run || this.isCompleted) return;
      const answer = await whileSaving(
        client.commitImport(
          this.#portfolioId,
          run.id,
          { preview_fingerprint: run.preview_fingerprint, expected_version: run.version },
          this.#commitKey,
          { signal }
        )
      );
      this.run = answer.run;
      this.isMatched = false;
      announcePortfolioChange(this.#portfolioId);
      // The same rows stand here already.
      await this.#read().catch(() => {});
    });
    if (codeOf(failure) !== 'STALE_PREVIEW') return;
    // Somebody has changed the properties since: the user sees what would happen now.
    await this.look();
    this.error ||= translate('assetAssurance.imports.errors.stale');
  };
}
