import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  PDFRef,
  PDFString
} from '@cantoo/pdf-lib';

/** A signature or time-stamp as it stands in the file, before anything of it is believed. */
export type SignedRevision = {
  format: string;
  fieldName: string;
  /** Counted from 1; 0 when the field stands on no page. */
  pageNumber: number;
  /** The field's places on pages, which may be empty. */
  widgets: PDFRef[];
  isVisible: boolean;
  /** What the signer wrote beside the signature. */
  text: (key: 'Reason' | 'Location' | 'ContactInfo') => string;
  claimedTime?: Date;
  /** Absent when the signature doesn't cover all of its revision, so that it vouches for nothing. */
  covered?: { message: Uint8Array; content: Uint8Array; end: number };
};

/** All signatures and document time-stamps of a PDF, the earliest first. */
export function findSignedRevisions(document: PDFDocument, pdf: Uint8Array): SignedRevision[] {
  const form = document.catalog.lookupMaybe(PDFName.of('AcroForm'), PDFDict);
  const fields = form?.lookupMaybe(PDFName.of('Fields'), PDFArray);
  return signatureFields(document, fields)
    .map(({ names, widgets, value }) => ({
      format: nameIn(value, 'SubFilter'),
      fieldName: names.join('.'),
      pageNumber: document.getPages().findIndex((page) => standsOn(page.node.Annots(), widgets)) + 1,
      widgets,
      isVisible: widgets.some((widget) => hasArea(document.context.lookupMaybe(widget, PDFDict))),
      text: (key: string) => textIn(value, key),
      claimedTime: dateIn(value, 'M'),
      covered: coveredContent(value, pdf)
    }))
    .sort((one, other) => (one.covered?.end ?? 0) - (other.covered?.end ?? 0));
}

type Field = { names: string[]; widgets: PDFRef[]; value: PDFDict };

function signatureFields(
  document: PDFDocument,
  fields?: PDFArray,
  parents: PDFRef[] = [],
  names: string[] = []
): Field[] {
  return (fields?.asArray() ?? []).flatMap((reference) => {
    if (!(reference instanceof PDFRef) || parents.includes(reference)) return [];
    const field = document.context.lookupMaybe(reference, PDFDict);
    if (!field) return [];
    const ownNames = [...names, textIn(field, 'T')].filter(Boolean);
    const kids = field.lookupMaybe(PDFName.of('Kids'), PDFArray);
    const value = field.lookup(PDFName.of('V'));
    if (nameIn(field, 'FT') === 'Sig' && value instanceof PDFDict) {
      const widgets = kids?.asArray().filter((kid) => kid instanceof PDFRef) ?? [];
      return { names: ownNames, widgets: [reference, ...widgets], value };
    }
    return signatureFields(document, kids, [...parents, reference], ownNames);
  });
}

const standsOn = (annotations: PDFArray | undefined, widgets: PDFRef[]) =>
  widgets.some((widget) => annotations?.indexOf(widget) !== undefined);

function hasArea(widget?: PDFDict) {
  const place = widget?.lookupMaybe(PDFName.of('Rect'), PDFArray)?.asRectangle();
  return place !== undefined && place.width * place.height !== 0;
}

/**
 * A signature covers the file from its first byte to the end of a revision, except the hex text of the
 * signature itself. Any other gap could hide something that a reader shows and nobody signed.
 */
function coveredContent(value: PDFDict, pdf: Uint8Array) {
  const range = value.lookup(PDFName.of('ByteRange'));
  if (!(range instanceof PDFArray) || range.size() !== 4) return;
  const [start, gapStart, gapEnd, rest] = range
    .asArray()
    .map((position) => (position instanceof PDFNumber ? position.asNumber() : NaN)) as [
    number,
    number,
    number,
    number
  ];
  const end = gapEnd + rest;
  if (start !== 0 || !(gapStart < gapEnd) || !(end <= pdf.length)) return;

  const gap = Buffer.from(pdf.subarray(gapStart, gapEnd)).toString('latin1');
  if (!/^<[0-9a-f]+>$/i.test(gap)) return;
  return {
    message: new Uint8Array(Buffer.from(gap.slice(1, -1), 'hex')),
    content: new Uint8Array(Buffer.concat([pdf.subarray(0, gapStart), pdf.subarray(gapEnd, end)])),
    end
  };
}

function nameIn(dictionary: PDFDict, key: string) {
  const name = dictionary.lookup(PDFName.of(key));
  return name instanceof PDFName ? name.decodeText() : '';
}

function textIn(dictionary: PDFDict, key: string) {
  const text = dictionary.lookup(PDFName.of(key));
  return text instanceof PDFString || text instanceof PDFHexString ? text.decodeText() : '';
}

function dateIn(dictionary: PDFDict, key: string) {
  const date = dictionary.lookup(PDFName.of(key));
  try {
    if (date instanceof PDFString || date instanceof PDFHexString) return date.decodeDate();
  } catch {
    // Not written as a date: then no time is claimed.
  }
  return;
}
