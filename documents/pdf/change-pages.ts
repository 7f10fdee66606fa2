import {
  degrees,
  EncryptedPDFError,
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  type PDFPage,
  PDFRef
} from '@cantoo/pdf-lib';
import { fieldsOf, formOf, named, numberIn, openPdf, savePdf } from './pdf-objects.ts';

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
  const index = indexOf(document, change.page);
  const page = document.getPage(index);
  if (change.type === 'move') movePage(document, index, indexOf(document, change.target));
  if (change.type === 'rotate')
    page.setRotation(degrees((((page.getRotation().angle + change.by) % 360) + 360) % 360));
  if (change.type === 'duplicate') await copyPages(document, document, [index], index + 1);
  if (change.type === 'insert')
    document.insertPage(index + 1, blankLike(page)).setRotation(page.getRotation());
  if (change.type === 'delete') deletePage(document, index);
  if (change.type === 'import') {
    const source = await openPdf(change.bytes).catch((error: unknown) => {
      throw new PageChangeRefused(error instanceof EncryptedPDFError ? 'ENCRYPTED' : 'UNREADABLE');
    });
    await copyPages(document, source, source.getPageIndices(), index + 1);
  }
  return savePdf(document);
}

/** A page as a file of its own. */
export async function extractPage(pdf: Uint8Array, page: number): Promise<Uint8Array> {
  const source = await openPdf(pdf);
  const document = await PDFDocument.create();
  await copyPages(document, source, [indexOf(source, page)], 0);
  return savePdf(document);
}

/** Adds an entry to the end of the document's outline. */
export async function addBookmark(pdf: Uint8Array, title: string, page: number): Promise<Uint8Array> {
  const text = title.trim();
  if (!text) throw new Error('A bookmark name is required');
  const document = await openPdf(pdf);
  if (!Number.isInteger(page) || page < 1 || page > document.getPageCount()) {
    throw new Error('Invalid bookmark page');
  }
  const { context, catalog } = document;
  let outline = catalog.lookupMaybe(named('Outlines'), PDFDict);
  if (!outline) {
    outline = context.obj({ Type: 'Outlines', Count: 0 });
    catalog.set(named('Outlines'), context.register(outline));
  }
  const item = context.obj({
    Title: PDFHexString.fromText(text),
    Parent: catalog.get(named('Outlines'))!,
    Dest: [document.getPage(page - 1).ref, 'Fit']
  });
  const reference = context.register(item);
  const last = outline.get(named('Last'));
  if (last instanceof PDFRef) {
    item.set(named('Prev'), last);
    context.lookup(last, PDFDict).set(named('Next'), reference);
  } else outline.set(named('First'), reference);
  outline.set(named('Last'), reference);
  // A closed outline counts below 0.
  outline.set(named('Count'), context.obj(Math.abs(numberIn(outline, 'Count') ?? 0) + 1));
  return savePdf(document);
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

async function copyPages(document: PDFDocument, source: PDFDocument, indices: number[], place: number) {
  const pages = await document.copyPages(source, indices);
  pages.forEach((page, at) => document.insertPage(place + at, page));
}

const blankLike = (page: PDFPage): [number, number] => {
  const { width, height } = page.getSize();
  return [width, height];
};

function deletePage(document: PDFDocument, index: number) {
  if (document.getPageCount() === 1) throw new PageChangeRefused('ONLY_PAGE');
  const onPage = new Set(document.getPage(index).node.Annots()?.asArray());
  removeFields(document, (widget) => onPage.has(widget));
  document.removePage(index);
}

/** Takes form fields away whose places are all gone; what was typed into them goes as well. */
export function removeFields(document: PDFDocument, isGone: (widget: PDFRef) => boolean) {
  const form = formOf(document.catalog);
  for (const { reference, dictionary, widgets } of fieldsOf(document)) {
    const left = widgets.filter((widget) => !isGone(widget.reference));
    if (left.length === widgets.length) continue;
    if (left.length) {
      dictionary.set(named('Kids'), document.context.obj(left.map((widget) => widget.reference)));
      continue;
    }
    const parent = dictionary.lookupMaybe(named('Parent'), PDFDict);
    const list = (parent ?? form)?.lookupMaybe(named(parent ? 'Kids' : 'Fields'), PDFArray);
    const place = list?.asArray().indexOf(reference) ?? -1;
    if (place >= 0) list!.remove(place);
  }
}
