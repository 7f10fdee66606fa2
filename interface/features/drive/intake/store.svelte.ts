import type { ContextFile, ContextFiles, ContextFileSkipReason, HandedOverItem } from '#contract/bridge.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { platformProvider } from '#platform/provider.ts';
import { mediaTypeOf } from './file-types.ts';

export type IntakeMode = 'choose' | 'drive' | 'archive' | 'quickArchive';
export type IntakeFile = ContextFile & { file: File };

const reasons = {
  EMPTY: 'contextMenu.reasons.empty',
  SYMLINK: 'contextMenu.reasons.link',
  UNREADABLE: 'contextMenu.reasons.unreadable',
  UNSUPPORTED: 'contextMenu.reasons.unsupported',
  TOO_LARGE: 'contextMenu.reasons.tooLarge',
  TOTAL_LIMIT: 'contextMenu.reasons.totalLimit'
} satisfies Record<ContextFileSkipReason, PlainMessageKey>;

/** Files that the operating system has handed over, until the user has said where they go. */
class ContextFilesIntake {
  open = $state(false);
  paths = $state.raw<HandedOverItem[]>([]);
  files = $state.raw<IntakeFile[]>([]);
  loading = $state(false);
  mode = $state<IntakeMode | null>(null);

  setPaths(items: HandedOverItem[]) {
    this.open = true;
    this.paths = items;
    this.files = [];
    this.loading = true;
    this.mode = 'choose';
  }

  setFiles(files: IntakeFile[]) {
    this.files = files;
    this.loading = false;
  }

  setMode(mode: IntakeMode) {
    this.mode = mode;
  }

  close = () => {
    this.open = this.loading = false;
    this.paths = [];
    this.files = [];
    this.mode = null;
  };
  reset = this.close;

  /** More may be handed over meanwhile: only the answer for the current items counts. */
  async read() {
    const { readContextFiles } = platformProvider.handedOver;
    if (!readContextFiles) return this.close();
    const items = this.paths;
    const answer = await readContextFiles(items).catch((error: unknown): ContextFiles => {
      console.error('The handed-over files could not be read', error);
      return { results: [], skipped: [] };
    });
    if (this.paths !== items) return;
    // The system may hand over a file twice, or by itself and within its folder.
    const files = new Map(answer.results.map((result) => [result.path, result]));
    this.setFiles([...files.values()].map(toIntakeFile));
    this.#tellSkipped(answer);
  }

  #tellSkipped({ results, skipped }: ContextFiles) {
    const [first] = skipped;
    if (!first) return;
    const reason = translate(reasons[first.reason]);
    if (results.length > 0) {
      reportError(
        translate('contextMenu.someSkipped', { values: { count: skipped.length, name: first.name, reason } })
      );
      return;
    }
    reportError(translate('contextMenu.noSupportedFiles', { values: { name: first.name, reason } }));
    this.close();
  }
}

function toIntakeFile(result: ContextFile): IntakeFile {
  const { buffer, name, modified: lastModified } = result;
  return { ...result, file: new File([buffer], name, { type: mediaTypeOf(name), lastModified }) };
}

export const contextFilesIntakeStore = new ContextFilesIntake();
