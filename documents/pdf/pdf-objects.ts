import {
  decodePDFRawStream,
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  PDFRawStream,
  PDFRef,
  PDFStream,
  PDFString,
  PDFWriter,
  pdfDocEncodingDecode,
  type PDFContext,
  type PDFObject,
  type PDFObjectCopier,
  type PDFPage
} from '@cantoo/pdf-lib';

export const named = (name: string) => PDFName.of(name);

/** After so many objects the page may answer the user. Each such break is long in a page with much to draw. */
const objectsPerTick = 5000;

const load = (pdf: Uint8Array) =>
  PDFDocument.load(pdf, { updateMetadata: false, parseSpeed: objectsPerTick });

/** Opens a PDF to change it. The user's own metadata stay. */
export async function openPdf(pdf: Uint8Array) {
  let document = await load(pdf);
  if (nameParts(document))
    document = await load(await PDFWriter.forContext(document.context, objectsPerTick).serializeToBuffer());
  // Of some damaged files the library finds no page, and would leave their texts out without a word.
  if (document.getPageCount() === 0) throw new Error('The PDF has no readable page');
  return document;
}

/**
 * Some files don't say what is a page and what a list of them, have a page in place of the list, or something else among
 * the pages, which others show as an empty one. The library would find none, or leave one out. Answers whether it was so.
 */
function nameParts({ context }: PDFDocument) {
  const catalog = context.lookup(context.trailerInfo.Root);
  if (!(catalog instanceof PDFDict)) return false;
  let wasUnnamed = false;
  const name = (part: PDFDict, type: string) => {
    wasUnnamed ||= nameIn(part, 'Type') !== type;
    part.set(named('Type'), named(type));
  };
  name(catalog, 'Catalog');
  const first = catalog.lookup(named('Pages'));
  if (first instanceof PDFDict && !first.has(named('Kids')) && first.has(named('Contents'))) {
    const list = context.register(context.obj({ Kids: [catalog.get(named('Pages'))!], Count: 1 }));
    first.set(named('Parent'), list);
    catalog.set(named('Pages'), list);
  }
  const parts = new Set([catalog.lookup(named('Pages'))]);
  for (const part of parts) {
    if (!(part instanceof PDFDict)) continue;
    const kids = part.lookup(named('Kids'));
    name(part, kids instanceof PDFArray ? 'Pages' : 'Page');
    if (!(kids instanceof PDFArray)) continue;
    for (let at = 0; at < kids.size(); at++) {
      if (!(kids.lookup(at) instanceof PDFDict)) {
        const empty = { Parent: context.getObjectRef(part)!, MediaBox: [0, 0, 612, 792] };
        kids.set(at, context.register(context.obj(empty)));
      }
      parts.add(kids.lookup(at));
    }
  }
  return wasUnnamed;
}

/** Writes the file anew, without anything that it no longer shows: a deleted page must not stay inside. */
export async function savePdf(document: PDFDocument): Promise<Uint8Array> {
  // Fonts and pictures get their numbers only now.
  await document.flush();
  const { context, catalog } = document;
  // The page's viewer gives every file a form, also where it has no fields.
  const form = formOf(catalog);
  const hasFields = (form?.lookupMaybe(named('Fields'), PDFArray)?.size() ?? 0) > 0;
  if (!hasFields && !form?.has(named('XFA'))) catalog.delete(named('AcroForm'));
  // A copied page brings along each one that a link on it leads to, unseen.
  const pages = new Set(document.getPages().map(({ ref }) => ref));
  for (const [reference, object] of context.enumerateIndirectObjects()) {
    if (object instanceof PDFDict && nameIn(object, 'Type') === 'Page' && !pages.has(reference))
      context.delete(reference);
  }
  const used = reachable(context, Object.values(context.trailerInfo));
  for (const [reference] of context.enumerateIndirectObjects()) {
    if (!used.has(reference)) context.delete(reference);
  }
  // Fields are drawn where they change; the library fails on those with formatted text.
  return document.save({ updateFieldAppearances: false, objectsPerTick });
}

function reachable(context: PDFContext, start: (PDFObject | undefined)[]) {
  const seen = new Set<PDFObject>();
  const open = start.filter((object) => object !== undefined);
  for (let object = open.pop(); object; object = open.pop()) {
    if (seen.has(object)) continue;
    seen.add(object);
    if (object instanceof PDFRef) {
      const target = context.lookup(object);
      if (target) open.push(target);
    } else if (object instanceof PDFArray) open.push(...object.asArray());
    else if (object instanceof PDFDict) open.push(...object.values());
    else if (object instanceof PDFStream) open.push(object.dict);
  }
  return seen;
}

/** The PDF engine writes compressed metadata as if they were plain, and then nobody can read them. */
export function markCompressedMetadata({ context }: PDFDocument) {
  for (const [, object] of context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFRawStream) || nameIn(object.dict, 'Type') !== 'Metadata') continue;
    // No XML begins like this.
    const isCompressed = (object.contents[0]! & 15) === 8;
    if (isCompressed && !object.dict.has(named('Filter')))
      object.dict.set(named('Filter'), named('FlateDecode'));
  }
}

export function textIn(dictionary: PDFDict, key: string): string {
  const text = dictionary.lookup(named(key));
  return text instanceof PDFString || text instanceof PDFHexString ? decodeText(text) : '';
}

/** What a tree of names or numbers holds, each with its key. A damaged one may contain itself. */
export function* pairsIn(tree: PDFObject | undefined, list: 'Names' | 'Nums') {
  const nodes = new Set([tree]);
  for (const node of nodes) {
    if (!(node instanceof PDFDict)) continue;
    const [pairs, kids] = [list, 'Kids'].map((key) => node.lookup(named(key)));
    if (kids instanceof PDFArray) for (let at = 0; at < kids.size(); at++) nodes.add(kids.lookup(at));
    if (!(pairs instanceof PDFArray)) continue;
    for (let at = 0; at + 1 < pairs.size(); at += 2) yield [pairs.lookup(at), pairs.lookup(at + 1)] as const;
  }
}

/** Long fields hold more letters than the library can read at once. */
function decodeText(text: PDFString | PDFHexString) {
  const bytes = text.asBytes();
  if (bytes.length < 10_000) return text.decodeText();
  const [first, second] = bytes;
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  const parts = Array.from({ length: Math.ceil(bytes.length / 10_000) }, (_, at) =>
    pdfDocEncodingDecode(bytes.subarray(at * 10_000, (at + 1) * 10_000))
  );
  return parts.join('');
}

export const nameIn = (dictionary: PDFDict, key: string) => {
  const name = dictionary.lookup(named(key));
  return name instanceof PDFName ? name.decodeText() : '';
};

export function numberIn(dictionary: PDFDict, key: string): number | undefined {
  const number = dictionary.lookup(named(key));
  return number instanceof PDFNumber ? number.asNumber() : undefined;
}

export function numbersIn(dictionary: PDFDict, key: string): number[] {
  const list = dictionary.lookup(named(key));
  if (!(list instanceof PDFArray)) return [];
  return Array.from({ length: list.size() }, (_, at) => {
    const number = list.lookup(at);
    return number instanceof PDFNumber ? number.asNumber() : 0;
  });
}

/** How an annotation or field is drawn. */
export const drawingOf = (annotation: PDFDict) =>
  annotation.lookupMaybe(named('AP'), PDFDict)?.lookup(named('N'));

export function contentOf(drawing: unknown) {
  if (!(drawing instanceof PDFRawStream)) return '';
  const read = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes);
  try {
    return read(decodePDFRawStream(drawing).decode());
  } catch {
    // A broken drawing is nobody's reason not to save the rest.
    return read(drawing.contents);
  }
}

/** Whether a field shows what it holds. Many programs leave drawing to the reader, also where there is an empty drawing. */
export function isDrawn(widget: PDFDict, value: string): boolean {
  const drawing = drawingOf(widget);
  return drawing instanceof PDFStream && value.trim() ? /\bT[Jj]\b|'/.test(contentOf(drawing)) : !!drawing;
}

/** Puts into one file what another holds at this place, also if that is nothing. */
export function take(key: string, source: PDFDict, target: PDFDict, copier: PDFObjectCopier) {
  const value = source.get(named(key));
  if (value) target.set(named(key), copier.copy(value));
  else target.delete(named(key));
}

/** What is to be seen of a page. Some files crop one to more than its paper. */
export function shownBox(page: PDFPage) {
  const [crop, paper] = [page.getCropBox(), page.getMediaBox()];
  const [x, y] = [Math.max(crop.x, paper.x), Math.max(crop.y, paper.y)];
  const right = Math.min(crop.x + crop.width, paper.x + paper.width);
  const top = Math.min(crop.y + crop.height, paper.y + paper.height);
  return { x, y, width: right - x, height: top - y };
}

export type Annotation = { reference: PDFRef; dictionary: PDFDict };

/** What lies on a page, fields among it. Pages count from 0 here. */
export const annotationsOf = (document: PDFDocument, page: number): Annotation[] =>
  (document.getPage(page).node.Annots()?.asArray() ?? []).flatMap((reference) => {
    const dictionary = document.context.lookup(reference);
    return reference instanceof PDFRef && dictionary instanceof PDFDict ? [{ reference, dictionary }] : [];
  });

/** Gives each note a name of its own: who copies a page copies them as well, and the page's viewer takes two for one. */
export function nameApart(document: PDFDocument) {
  const names = new Set<string>();
  for (const index of document.getPageIndices()) {
    for (const { dictionary } of annotationsOf(document, index)) {
      const name = textIn(dictionary, 'NM');
      if (names.has(name)) dictionary.set(named('NM'), PDFString.of(crypto.randomUUID()));
      else if (name) names.add(name);
    }
  }
}

export type Field = {
  name: string;
  reference: PDFRef;
  dictionary: PDFDict;
  widgets: Annotation[];
};

/** The form's fields that hold a value, by their full names. */
export function fieldsOf({ context, catalog }: PDFDocument): Field[] {
  const seen = new Set<PDFRef>();
  const read = (references: PDFArray | undefined, path: string[]): Field[] =>
    (references?.asArray() ?? []).flatMap((reference) => {
      const dictionary = context.lookup(reference);
      if (!(reference instanceof PDFRef) || !(dictionary instanceof PDFDict) || seen.has(reference))
        return [];
      seen.add(reference);
      const names = [...path, textIn(dictionary, 'T')].filter(Boolean);
      const kids = dictionary.lookupMaybe(named('Kids'), PDFArray);
      const inside = (kids?.asArray() ?? []).flatMap((kid) => {
        const child = context.lookup(kid);
        return kid instanceof PDFRef && child instanceof PDFDict
          ? [{ reference: kid, dictionary: child }]
          : [];
      });
      if (inside.some((kid) => kid.dictionary.has(named('T')))) return read(kids, names);
      const widgets = inside.length ? inside : [{ reference, dictionary }];
      return [{ name: names.join('.'), reference, dictionary, widgets }];
    });
  return read(formOf(catalog)?.lookupMaybe(named('Fields'), PDFArray), []);
}

/** What was typed, ticked or chosen. */
export const valueOf = ({ dictionary, widgets }: Field) =>
  [
    textIn(dictionary, 'V') || nameIn(dictionary, 'V') || (dictionary.lookup(named('V'))?.toString() ?? ''),
    ...widgets.map((widget) => nameIn(widget.dictionary, 'AS'))
  ].join('|');

export const formOf = (catalog: PDFDict) => catalog.lookupMaybe(named('AcroForm'), PDFDict);

/** Adds fields to the form, without which they are only drawings. Answers the form. */
export function listFields({ catalog, context }: PDFDocument, fields: PDFRef[]): PDFDict {
  let form = formOf(catalog);
  if (!form) {
    form = context.obj({ Fields: [] });
    catalog.set(named('AcroForm'), context.register(form));
  }
  const present = form.lookupMaybe(named('Fields'), PDFArray)?.asArray() ?? [];
  form.set(named('Fields'), context.obj([...present, ...fields]));
  return form;
}

/** Takes notes and fields off their pages; a field whose places are all gone leaves the form, too. */
export function removeAnnotations(document: PDFDocument, gone: ReadonlySet<PDFObject>) {
  for (const { node } of document.getPages()) {
    const present = node.Annots()?.asArray() ?? [];
    const left = present.filter((annotation) => !gone.has(annotation));
    if (left.length < present.length) node.set(named('Annots'), document.context.obj(left));
  }
  removeFields(document, gone);
}

/** Takes form fields away whose places are all gone; what was typed into them goes as well. */
export function removeFields(document: PDFDocument, gone: ReadonlySet<PDFObject>) {
  const form = formOf(document.catalog);
  for (const { reference, dictionary, widgets } of fieldsOf(document)) {
    const left = widgets.filter((widget) => !gone.has(widget.reference));
    if (left.length === widgets.length) continue;
    if (left.length) {
      dictionary.set(named('Kids'), document.context.obj(left.map((widget) => widget.reference)));
      // Each box has its answer at the same place of this list.
      const answers = nameIn(dictionary, 'FT') === 'Btn' && dictionary.lookup(named('Opt'));
      const isLeft = (_answer: PDFObject, at: number) => left.includes(widgets[at]!);
      if (answers instanceof PDFArray)
        dictionary.set(named('Opt'), document.context.obj(answers.asArray().filter(isLeft)));
      continue;
    }
    const parent = dictionary.lookupMaybe(named('Parent'), PDFDict);
    const list = (parent ?? form)?.lookupMaybe(named(parent ? 'Kids' : 'Fields'), PDFArray);
    const place = list?.asArray().indexOf(reference) ?? -1;
    if (place >= 0) list!.remove(place);
  }
}

/** Whether somebody has signed the file or stamped the time on it, so that it may only be added to. */
const isSigned = (document: PDFDocument) =>
  fieldsOf(document).some(
    ({ dictionary }) => nameIn(dictionary, 'FT') === 'Sig' && dictionary.has(named('V'))
  );

/**
 * What may be added to a signed file so that all its signatures stay valid: nothing (1), answers in its form and
 * further signatures (2), or anything (3). An unsigned file has no such number.
 */
export function permittedAdditions(document: PDFDocument): number | undefined {
  if (!isSigned(document)) return undefined;
  const certification = document.catalog
    .lookupMaybe(named('Perms'), PDFDict)
    ?.lookupMaybe(named('DocMDP'), PDFDict);
  if (!certification) return 3;
  const references = certification.lookupMaybe(named('Reference'), PDFArray)?.asArray() ?? [];
  const [limit] = references.flatMap((reference) => {
    const transform = document.context.lookup(reference);
    const isLimit = transform instanceof PDFDict && nameIn(transform, 'TransformMethod') === 'DocMDP';
    return isLimit ? [transform.lookupMaybe(named('TransformParams'), PDFDict)] : [];
  });
  return (limit && numberIn(limit, 'P')) ?? 2;
}
