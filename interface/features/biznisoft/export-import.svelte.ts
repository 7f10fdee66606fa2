/*
 * Archives the documents of an export folder, which comes either from the desktop platform or from
 * files a browser hands over. Both ways end in the same private step, which checks the list, keeps
 * a reader for the PDFs and resets the progress. start then sends the fit records one after
 * another and collects the reason for each that fails, so one bad document doesn't stop the rest.
 * It needs an opened folder and does nothing while another run goes on.
 */
import { archiveBizniSoftDocument } from '#contract/biznisoft.ts';
import { failureReason, reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { platformProvider } from '#platform/provider.ts';
import { readExport, type ExportRecord } from './export-records.ts';

/** The folder of an export, wherever it came from. */
type Folder = { label: string; data: unknown; readPdf: (name: string) => Promise<File | undefined> };

/**
 * The exact name is needed: a browser's folder without such a file is refused, and the length of
 * this name is cut from its path to get the folder.
 */
const listName = 'PDFExportJSON.json';

/** The archiving of an export's documents. Each is archived once, so an import that broke off can be repeated. */
export class ExportImport {
  label = $state('');
  isLoading = $state(false);
  isImporting = $state(false);
  /**
   * Counts records that were tried, whether archived or not, so it reaches total at the end of a
   * run.
   */
  done = $state(0);
  /** What wasn't archived, each with the reason. */
  leftOut = $state.raw<{ name: string; reason: string }[]>([]);
  #contents = $state.raw<ReturnType<typeof readExport>>();
  #folder?: Folder;

  /**
   * Entries that lack something are not included; they stand in leftOut from the start.
   */
  readonly total = $derived(this.#contents?.records.length ?? 0);

  /** The desktop asks for the folder itself. */
  choose = async () => {
    this.isLoading = true;
    try {
      const answer = await platformProvider.openBiznisoftImport();
      // Cancelling leaves an earlier folder as it was, and finally still ends the loading.
      if (answer === 'cancelled') return;
      if (answer === 'failed') return void reportError(translate('creation.biznisoftNoList'));
      if (answer === 'invalid-json') return void reportError(translate('creation.biznisoftListBroken'));
      this.#open({
        label: answer.folderPath,
        data: answer.data,
        readPdf: async (fileName) => {
          const bytes = await platformProvider.readBiznisoftDocument({ fileName });
          return bytes ? new File([new Uint8Array(bytes)], fileName, { type: 'application/pdf' }) : undefined;
        }
      });
    } catch (error) {
      reportFailure(error);
    } finally {
      this.isLoading = false;
    }
  };

  /** A browser hands over the files of the folder that was chosen there. */
  take = async (files: File[]) => {
    const list = files.find(({ name }) => name === listName);
    if (!list) return void reportError(translate('creation.biznisoftNoList'));
    this.isLoading = true;
    try {
      // Its folder may hold others, with files of the same names.
      const folder = list.webkitRelativePath.slice(0, -listName.length);
      const data = JSON.parse((await list.text()).trim()) as unknown;
      this.#open({
        label: folder.replace(/\/$/, '') || listName,
        data,
        // Paths are compared whole: with the list in 'Export/', the name 'a.pdf' finds
        // 'Export/a.pdf' but not 'Export/old/a.pdf'. Files without a relative path give an empty
        // folder and are compared by name alone.
        readPdf: (name) =>
          Promise.resolve(files.find((file) => (file.webkitRelativePath || file.name) === folder + name))
      });
    } catch (error) {
      console.error(error);
      reportError(translate('creation.biznisoftListBroken'));
    } finally {
      this.isLoading = false;
    }
  };

  #open(folder: Folder) {
    const contents = readExport(folder.data);
    // Checked before anything is assigned, so a broken list doesn't displace the folder opened
    // earlier.
    if (!contents) return void reportError(translate('creation.biznisoftListBroken'));
    this.#folder = folder;
    this.#contents = contents;
    this.label = folder.label;
    this.done = 0;
    this.leftOut = contents.unfit.map((name) => ({
      name,
      reason: translate('creation.biznisoftIncomplete')
    }));
  }

  remove = () => {
    this.#folder = this.#contents = undefined;
    this.label = '';
    this.done = 0;
    this.leftOut = [];
  };

  /** Answers whether all documents are in the archive now. */
  start = async () => {
    // Held locally, so the loop keeps its folder and records even if remove clears the fields
    // meanwhile.
    const [folder, contents] = [this.#folder, this.#contents];
    if (!folder || !contents || this.isImporting) return false;
    this.isImporting = true;
    // Opening again resets done and leftOut, otherwise a repeated run would count on from the last
    // one and list its failures twice.
    this.#open(folder);
    const count = { added: 0, known: 0 };
    for (const record of contents.records) {
      const outcome = await archive(folder, record);
      // A string names the counter to raise; an object carries the reason for a failure.
      if (typeof outcome === 'string') count[outcome] += 1;
      else this.leftOut = [...this.leftOut, { name: record.name, ...outcome }];
      this.done += 1;
    }
    // Needs no finally, since archive turns its failures into reasons instead of throwing.
    this.isImporting = false;
    // Documents that were already in the archive count as success too, so a repeated run with
    // nothing new still reports.
    if (count.added + count.known > 0) {
      reportSuccess(translate('creation.biznisoftDone', { values: count }));
    }
    // Unfit entries are in leftOut as well: with 3 archived and 1 without a date, the answer is
    // false.
    return this.leftOut.length === 0;
  };
}

async function archive({ readPdf }: Folder, { name, date, file: fileName }: ExportRecord) {
  try {
    const file = await readPdf(fileName);
    if (!file) return { reason: translate('creation.biznisoftPdfMissing', { values: { file: fileName } }) };
    const { is_new: isNew } = await apiClient.call(archiveBizniSoftDocument, {
      body: { name, date },
      files: { file },
      skipErrorReportPrompt: true
    });
    // The service tells whether it made the document now or had it already.
    return isNew ? 'added' : 'known';
  } catch (error) {
    return { reason: failureReason(error) };
  }
}
