import { createHash } from 'node:crypto';
import {
  PDFArray,
  PDFDict,
  PDFName,
  PDFRef,
  PDFStream,
  type PDFDocument,
  type PDFObject
} from '@cantoo/pdf-lib';

/** Entries that signing programs add and that show nothing: proofs of validity, versions, permissions. */
const silentEntries = ['DSS', 'Extensions', 'Metadata', 'Perms', 'SigFlags', 'Version'];
/** Lists to which a signature adds its field. */
const fieldLists = ['Annots', 'Fields'];

/** Whether both revisions show the same, apart from the signatures and time-stamps that came in between. */
export function showsTheSame(earlier: PDFDocument, later: PDFDocument, signaturesBetween: PDFRef[]): boolean {
  return fingerprint(earlier, signaturesBetween) === fingerprint(later, signaturesBetween);
}

/** Covers everything that can be reached from the document's root, except the given fields. */
function fingerprint({ context, catalog }: PDFDocument, leftOut: PDFRef[]): string {
  const hash = createHash('sha256');
  const numbers = new Map<PDFRef, number>();
  const objects: PDFObject[] = [catalog];

  // Objects are told apart by the order in which they are met, because their own numbers may change.
  const writeReference = (reference: PDFRef) => {
    const object = context.lookup(reference);
    if (object && !numbers.has(reference)) {
      numbers.set(reference, numbers.size);
      objects.push(object);
    }
    hash.update(` @${numbers.get(reference)}`);
  };
  const write = (object: PDFObject) => {
    if (object instanceof PDFRef) writeReference(object);
    else if (object instanceof PDFArray) writeList(object.asArray());
    else if (object instanceof PDFDict) writeDictionary(object);
    else if (object instanceof PDFStream) {
      writeDictionary(object.dict);
      hash.update(object.getContents());
    } else hash.update(` ${object}`);
  };
  const writeList = (items: PDFObject[]) => {
    hash.update('[');
    items.forEach(write);
    hash.update(']');
  };
  const writeDictionary = (dictionary: PDFDict) => {
    hash.update('<<');
    writeEntries(dictionary);
    hash.update('>>');
  };
  const writeEntries = (dictionary: PDFDict) => {
    const names = dictionary.keys().map((key) => key.decodeText());
    for (const name of names.sort()) {
      if (silentEntries.includes(name)) continue;
      const value = dictionary.get(PDFName.of(name))!;
      const resolved = context.lookup(value);
      if (name === 'AcroForm' && resolved instanceof PDFDict) {
        // The first signature also brings the form that lists it.
        writeEntries(resolved);
      } else if (fieldLists.includes(name) && resolved instanceof PDFArray) {
        const items = resolved.asArray().filter((item) => !leftOut.includes(item as PDFRef));
        if (!items.length) continue;
        hash.update(`/${name}`);
        writeList(items);
      } else {
        hash.update(`/${name}`);
        write(value);
      }
    }
  };

  // Grows while it is walked.
  for (const object of objects) write(object);
  return hash.digest('hex');
}
