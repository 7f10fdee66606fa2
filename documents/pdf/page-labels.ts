import { PDFDict, PDFHexString, PDFPageLeaf, type PDFDocument, type PDFRef } from '@cantoo/pdf-lib';
import { named, nameIn, numberIn, pairsIn, textIn } from './pdf-objects.ts';

type Label = { style: string; prefix: string; number: number };

/** What the pages of a document are called, such as "iv" or "A-3". Where nothing is said of it, they are counted. */
export class PageLabels {
  readonly #document: PDFDocument;
  readonly #labels: Map<PDFRef, Label>;
  #areGiven: boolean;

  constructor(document: PDFDocument) {
    this.#document = document;
    this.#areGiven = document.catalog.has(named('PageLabels'));
    const ranges = readRanges(document);
    let label: Label = { style: 'D', prefix: '', number: 0 };
    this.#labels = new Map(
      document.getPages().map(({ ref }, page) => {
        const range = ranges.get(page);
        label = range
          ? { style: nameIn(range, 'S'), prefix: textIn(range, 'P'), number: numberIn(range, 'St') ?? 1 }
          : { ...label, number: label.number + 1 };
        return [ref, label];
      })
    );
  }

  /** Copies are called as the pages that they were made of. */
  addCopies(copies: Map<PDFRef, PDFRef>, originals: PageLabels) {
    this.#areGiven ||= originals.#areGiven;
    for (const [original, copy] of copies) this.#labels.set(copy, originals.#labels.get(original)!);
  }

  /** For the pages as they follow each other now. New ones have no label. */
  write() {
    if (!this.#areGiven) return;
    const { catalog, context } = this.#document;
    const pages: PDFRef[] = [];
    catalog
      .Pages()
      .traverse((node, reference) => void (node instanceof PDFPageLeaf && pages.push(reference)));
    let next: Label | undefined;
    const ranges = pages.flatMap((page, index) => {
      const label = this.#labels.get(page) ?? { style: '', prefix: '', number: 1 };
      const { style, prefix, number } = label;
      const isNext = next?.style === style && next.prefix === prefix && (!style || next.number === number);
      next = { ...label, number: number + 1 };
      if (isNext) return [];
      const range = {
        ...(style && { S: style, St: number }),
        ...(prefix && { P: PDFHexString.fromText(prefix) })
      };
      return [index, range];
    });
    catalog.set(named('PageLabels'), context.obj({ Nums: ranges }));
  }
}

function readRanges({ catalog }: PDFDocument) {
  const ranges = new Map<number, PDFDict>();
  for (const [page, range] of pairsIn(catalog.lookup(named('PageLabels')), 'Nums'))
    if (range instanceof PDFDict) ranges.set(Number(String(page)), range);
  return ranges;
}
