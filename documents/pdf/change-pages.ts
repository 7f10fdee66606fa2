import { degrees, EncryptedPDFError, PDFDocument, type PDFPage } from '@cantoo/pdf-lib';
import { copyPages } from './copy-pages.ts';
import { copyBookmarks, removeBookmarks } from './outline.ts';
import { PageLabels } from './page-labels.ts';
import { named, openPdf, removeFields, savePdf } from './pdf-objects.ts';

/** Pages count from 1. */
export type PageChange =
  | { type: 'move'; page: number; target: number }
  | { type: 'rotate'; page: number; /** Clockwise, a multiple of 90. */ by: number }
  | { type: 'duplicate' | 'insert' | 'delete'; page: number }
  | { type: 'import'; page: number; bytes: Uint8Array };

const faults = {
  ONLY_PAGE: 'A document needs at least one page',
  NO_SUCH_PAGE: 'There is no such page',
  ENCRYPTED: 'The file to insert is protected by a password',
  UNREADABLE: 'The file to insert is no readable PDF'
};
export type PageFault = keyof typeof faults;

export class PageChangeRefused extends Error {
  readonly code: PageFault;

  constructor(code: PageFault) {
    super(faults[code]);
    this.code = code;
  }
}

/** Changes the order or number of pages, and answers the new file. New pages come behind the given one. */
export async function changePages(pdf: Uint8Array, change: PageChange): Promise<Uint8Array> {
  const document = await openPdf(pdf);
  const labels = new PageLabels(document);
  const index = indexOf(document, change.page);
  const page = document.getPage(index);
  if (change.type === 'move') movePage(document, index, indexOf(document, change.target));
  if (change.type === 'rotate')
    page.setRotation(degrees((((page.getRotation().angle + change.by) % 360) + 360) % 360));
  if (change.type === 'duplicate')
    labels.addCopies(await copyPages(document, document, [index], index + 1), labels);
  if (change.type === 'insert')
    document.insertPage(index + 1, blankLike(page)).setRotation(page.getRotation());
  if (change.type === 'delete') deletePage(document, index);
  if (change.type === 'import') {
    const source = await openPdf(change.bytes).catch((error: unknown) => {
      throw new PageChangeRefused(error instanceof EncryptedPDFError ? 'ENCRYPTED' : 'UNREADABLE');
    });
    await bringPages(document, labels, source, source.getPageIndices(), index + 1);
  }
  labels.write();
  return savePdf(document);
}

/** A page as a file of its own. */
export async function extractPage(pdf: Uint8Array, page: number): Promise<Uint8Array> {
  const source = await openPdf(pdf);
  const document = await PDFDocument.create();
  const labels = new PageLabels(document);
  await bringPages(document, labels, source, [indexOf(source, page)], 0);
  labels.write();
  return savePdf(document);
}

/** Pages of another file, with their labels and bookmarks. */
async function bringPages(
  document: PDFDocument,
  labels: PageLabels,
  source: PDFDocument,
  indices: number[],
  place: number
) {
  const copies = await copyPages(document, source, indices, place);
  labels.addCopies(copies, new PageLabels(source));
  copyBookmarks(document, source, copies, place);
}

function indexOf(document: PDFDocument, page: number) {
  if (!Number.isInteger(page) || page < 1 || page > document.getPageCount())
    throw new PageChangeRefused('NO_SUCH_PAGE');
  return page - 1;
}

function movePage(document: PDFDocument, from: number, to: number) {
  const page = document.getPage(from);
  keepInherited(page);
  document.catalog.removeLeafNode(from);
  page.node.setParent(document.catalog.insertLeafNode(page.ref, to));
}

/** Pages take what they don't say themselves from the group that they stand in, which a moved one leaves. */
function keepInherited({ node }: PDFPage) {
  for (const name of ['Resources', 'MediaBox', 'CropBox', 'Rotate'].map(named)) {
    const value = node.getInheritableAttribute(name);
    if (value && !node.has(name)) node.set(name, value);
  }
}

const blankLike = (page: PDFPage): [number, number] => {
  const { width, height } = page.getSize();
  return [width, height];
};

function deletePage(document: PDFDocument, index: number) {
  if (document.getPageCount() === 1) throw new PageChangeRefused('ONLY_PAGE');
  removeFields(document, new Set(document.getPage(index).node.Annots()?.asArray()));
  removeBookmarks(document, document.getPage(index).ref);
  document.removePage(index);
}
