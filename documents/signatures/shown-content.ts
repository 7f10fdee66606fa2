import { createHash } from 'node:crypto';
import { PDFArray, PDFDict, PDFName, PDFNull, PDFRef, PDFStream, type PDFObject } from '@cantoo/pdf-lib';
import type { ReadersView } from './readers-view.ts';

/** Lists to which a signature adds its field. */
const fieldLists = ['Annots', 'Fields'];

/** Whether both revisions show the same, apart from the signatures and time-stamps that came in between. */
export function showsTheSame(earlier: ReadersView, later: ReadersView, signaturesBetween: PDFRef[]): boolean {
  const resources = formResources(earlier);
  return (
    fingerprint(earlier, signaturesBetween, resources) === fingerprint(later, signaturesBetween, resources)
  );
}

type ResourceName = [kind: PDFName, name: PDFName];

/** Fields that bring no picture of their own are drawn with these. Signing programs add some of theirs. */
function formResources({ catalog }: ReadersView): ResourceName[] {
  const resources = catalog
    .lookupMaybe(PDFName.of('AcroForm'), PDFDict)
    ?.lookupMaybe(PDFName.of('DR'), PDFDict);
  return (resources?.keys() ?? []).flatMap((kind) => {
    const named = resources!.lookup(kind);
    return named instanceof PDFDict ? named.keys().map((name): ResourceName => [kind, name]) : [];
  });
}

/** Covers everything that can be reached from the document's root, except the given fields and other form resources. */
function fingerprint(
  { context, catalog }: ReadersView,
  leftOut: PDFRef[],
  resourcesOfForm: ResourceName[]
): string {
  const hash = createHash('sha256');
  const numbers = new Map<PDFRef, number>();
  const objects: PDFObject[] = [];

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
      const contents = object.getContents();
      hash.update(` ${contents.length} `);
      hash.update(contents);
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
  const writeEntries = (dictionary: PDFDict, special: Record<string, (value?: PDFObject) => void> = {}) => {
    const entries = dictionary.entries().map(([key, value]) => [key.asString().slice(1), value] as const);
    for (const [name, value] of entries.sort(([one], [other]) => (one < other ? -1 : 1))) {
      const resolved = context.lookup(value);
      if (Object.hasOwn(special, name)) {
        special[name]!(resolved);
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

  // Signing programs add entries that show nothing: proofs of validity, versions, permissions. They count as such
  // only in their own places, because a drawing may bear any name.
  const ignore = () => {};
  const writeForm = (form?: PDFObject) => {
    // The first signature also brings the form that lists it.
    if (form instanceof PDFDict) writeEntries(form, { SigFlags: ignore, DR: writeResourcesOfForm });
  };
  const writeResourcesOfForm = (resources?: PDFObject) => {
    if (!(resources instanceof PDFDict)) return;
    for (const [kind, name] of resourcesOfForm) {
      write(resources.lookupMaybe(kind, PDFDict)?.get(name) ?? PDFNull);
    }
  };
  writeEntries(catalog, {
    AcroForm: writeForm,
    DSS: ignore,
    Extensions: ignore,
    Metadata: ignore,
    Perms: ignore,
    Version: ignore
  });

  // Grows while it is walked.
  for (const object of objects) write(object);
  return hash.digest('hex');
}
