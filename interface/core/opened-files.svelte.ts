import type { HandedOverItem, ViewerFile } from '#contract/bridge.ts';
import { platformProvider } from '#platform/provider.ts';

/** The host takes an edited PDF back by its `viewerId`. */
export type OpenedPdf = { name: string; file: File; viewerId: string };

/** What the system opens with this application. It waits for a company, beside whose pages it is shown. */
class OpenedFiles {
  /** Single PDFs, to be looked at. */
  waiting = $state.raw<OpenedPdf[]>([]);
  /** Everything else, of which the user says where it goes. */
  items = $state.raw<HandedOverItem[]>([]);

  readonly names = $derived([...this.waiting, ...this.items].map(({ name }) => name));

  follow() {
    const { onViewerFile, onFiles } = platformProvider.handedOver;
    onViewerFile(({ files }) => this.#add(files));
    onFiles(({ items }) => (this.items = [...this.items, ...items]));
  }

  take() {
    const files = this.waiting;
    this.waiting = [];
    return files;
  }

  takeItems() {
    const { items } = this;
    this.items = [];
    return items;
  }

  #add(files: ViewerFile[]) {
    const pdfs = files.map(({ id, name, buffer }) => ({
      name,
      file: new File([buffer], name, { type: 'application/pdf' }),
      viewerId: id
    }));
    this.waiting = [...this.waiting, ...pdfs];
  }
}

export const openedFiles = new OpenedFiles();
