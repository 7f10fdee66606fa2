import { assetAssuranceClient } from '../client.ts';

const kept = 6;

/** A portfolio's papers as they were last looked at: the next value often stands in the same one. */
export class Papers {
  readonly #portfolioId: string;
  readonly #read = new Map<string, Promise<Blob>>();

  constructor(portfolioId: string) {
    this.#portfolioId = portfolioId;
  }

  /** The version from which something was read; the places of values fit no other. */
  read(documentId: string, version: string) {
    const key = `${documentId}:${version}`;
    const known = this.#read.get(key);
    this.#read.delete(key);
    const paper =
      known ??
      assetAssuranceClient.documentContent(this.#portfolioId, documentId, {
        content_version_id: version || undefined
      });
    this.#read.set(key, paper);
    // Whoever wants it hears of the failure, and the next try asks again.
    paper.catch(() => this.#read.delete(key));
    const [oldest] = this.#read.keys();
    if (this.#read.size > kept) this.#read.delete(oldest!);
    return paper;
  }
}
