import {
  decodePDFRawStream,
  PDFArray,
  PDFContext,
  PDFDict,
  PDFName,
  PDFNumber,
  PDFObjectParser,
  PDFObjectStreamParser,
  PDFRawStream,
  PDFRef,
  PDFXRefStreamParser,
  type PDFObject
} from '@cantoo/pdf-lib';

export type ReadersView = { context: PDFContext; catalog: PDFDict };

type Entry = { ref: PDFRef; offset: number; deleted: boolean; inObjectStream: boolean };

/**
 * The objects that readers show. They find them by the lists in the file, while the library takes the last object
 * of each number, and somebody could prepare one for each of them. Fails where the lists leave room for doubt.
 */
export async function takeReadersView(pdf: Buffer): Promise<ReadersView> {
  const context = PDFContext.create();
  const { root, entries } = readLists(pdf, context);
  const used = [...entries.values()].filter(({ deleted, offset }) => !deleted && offset > 0);
  const shown = new Map<PDFRef, PDFObject>();
  for (const { ref, offset } of used.filter((entry) => !entry.inObjectStream)) {
    shown.set(ref, readObject(pdf, offset, context, ref.objectNumber));
  }

  const packed = Map.groupBy(
    used.filter((entry) => entry.inObjectStream),
    ({ offset }) => PDFRef.of(offset)
  );
  for (const [container, entriesInside] of packed) {
    await unpack(shown.get(container));
    for (const { ref } of entriesInside) shown.set(ref, context.lookup(ref)!);
  }

  for (const [ref] of context.enumerateIndirectObjects()) context.delete(ref);
  for (const [ref, object] of shown) context.assign(ref, object);
  return { context, catalog: context.lookup(root, PDFDict) };
}

/** The newest list is named at the end of the file, and each names the one before it. */
function readLists(pdf: Buffer, context: PDFContext) {
  const entries = new Map<number, Entry>();
  const starts = [newestListStart(pdf)];
  let root: PDFObject | undefined;
  for (const start of starts) {
    const list = readList(pdf, start, context);
    refuseTwins(list.entries.map(({ ref }) => ref.objectNumber));
    for (const entry of list.entries) {
      const number = entry.ref.objectNumber;
      if (!entries.has(number)) entries.set(number, entry);
    }
    root ??= list.trailer.get(PDFName.of('Root'));
    const previous = list.trailer.get(PDFName.of('Prev'));
    if (previous instanceof PDFNumber && !starts.includes(previous.asNumber())) {
      starts.push(previous.asNumber());
    }
  }
  return { root, entries };
}

/** Not a number when the end of the file names no list. */
export function newestListStart(pdf: Buffer): number {
  const end = pdf.toString('latin1', Math.max(0, pdf.lastIndexOf('startxref')));
  return Number(/^startxref\s+(\d+)/.exec(end)?.[1]);
}

function readList(pdf: Buffer, start: number, context: PDFContext): { entries: Entry[]; trailer: PDFDict } {
  if (!/^\s*xref\s/.test(pdf.toString('latin1', start, start + 20))) {
    const stream = readObject(pdf, start, context);
    if (!(stream instanceof PDFRawStream)) throw new Error('The PDF is damaged');
    const plain = stream.dict.clone();
    for (const key of ['Filter', 'DecodeParms']) plain.delete(PDFName.of(key));
    const list = PDFRawStream.of(plain, decodeRows(stream));
    return { entries: PDFXRefStreamParser.forStream(list).parseIntoContext(), trailer: stream.dict };
  }
  const tableEnd = pdf.indexOf('trailer', start);
  const [, ...words] = pdf.toString('latin1', start, tableEnd).trim().split(/\s+/);
  const trailer = parse(pdf.subarray(tableEnd + 'trailer'.length), context);
  if (!(trailer instanceof PDFDict)) throw new Error('The PDF is damaged');

  const entries: Entry[] = [];
  for (let at = 0; at < words.length;) {
    const [first, count] = [Number(words[at]), Number(words[at + 1])];
    at += 2;
    for (let number = first; number < first + count && at < words.length; number++, at += 3) {
      const ref = PDFRef.of(number, Number(words[at + 1]));
      entries.push({
        ref,
        offset: Number(words[at]),
        deleted: words[at + 2] !== 'n',
        inObjectStream: false
      });
    }
  }
  const packedList = trailer.get(PDFName.of('XRefStm'));
  if (!(packedList instanceof PDFNumber)) return { entries, trailer };
  const packed = readList(pdf, packedList.asNumber(), context).entries;
  return { entries: [...packed, ...withoutRepeated(entries, packed)], trailer };
}

/** Office programs list what they packed apart from the rest. For old readers the table calls it deleted. */
function withoutRepeated(table: Entry[], packed: Entry[]) {
  const places = new Map(packed.map((entry) => [entry.ref.objectNumber, entry]));
  return table.filter(({ ref, offset, deleted }) => {
    const other = places.get(ref.objectNumber);
    const isSamePlace = other?.offset === offset && !other.deleted && !other.inObjectStream;
    return !other || !(deleted || isSamePlace);
  });
}

/** Most programs write each row as its difference from the one above, which the library doesn't know. */
function decodeRows(stream: PDFRawStream) {
  const bytes = decodePDFRawStream(stream).decode();
  const given = stream.dict.lookup(PDFName.of('DecodeParms'));
  const settings = given instanceof PDFArray ? given.lookup(0) : given;
  const setting = (name: string) =>
    settings instanceof PDFDict ? settings.lookupMaybe(PDFName.of(name), PDFNumber)?.asNumber() : undefined;
  if ((setting('Predictor') ?? 1) < 10) return bytes;

  const width = setting('Columns') ?? 1;
  const rows = new Uint8Array(Math.floor(bytes.length / (width + 1)) * width);
  for (let at = 0; at < rows.length; at++) {
    const row = Math.floor(at / width);
    const kind = bytes[row * (width + 1)];
    if (kind !== 0 && kind !== 2) throw new Error('The PDF lists its objects in an unknown way');
    rows[at] = bytes[at + row + 1]! + (kind === 2 && row > 0 ? rows[at - width]! : 0);
  }
  return rows;
}

function readObject(pdf: Buffer, offset: number, context: PDFContext, expectedNumber?: number): PDFObject {
  const [header, number] = /^\s*(\d+)\s+\d+\s+obj/.exec(pdf.toString('latin1', offset, offset + 60)) ?? [];
  if (!header || (expectedNumber !== undefined && Number(number) !== expectedNumber)) {
    throw new Error('The PDF is damaged');
  }
  return parse(pdf.subarray(offset + header.length), context);
}

const parse = (bytes: Uint8Array, context: PDFContext) =>
  PDFObjectParser.forBytes(bytes, context).parseObject();

async function unpack(container?: PDFObject) {
  if (!(container instanceof PDFRawStream)) throw new Error('The PDF is damaged');
  const headerLength = container.dict.lookup(PDFName.of('First'), PDFNumber).asNumber();
  const header = Buffer.from(decodePDFRawStream(container).decode().subarray(0, headerLength));
  const numbers = header.toString('latin1').match(/\d+/g) ?? [];
  refuseTwins(numbers.filter((_, index) => index % 2 === 0).map(Number));
  await PDFObjectStreamParser.forStream(container).parseIntoContext();
}

function refuseTwins(numbers: number[]) {
  if (new Set(numbers).size < numbers.length) throw new Error('The PDF gives one number to two objects');
}
