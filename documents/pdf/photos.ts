import { decodePDFRawStream, PDFRawStream, type PDFDocument } from '@cantoo/pdf-lib';
import { named, nameIn, numberIn } from './pdf-objects.ts';

/** Makes a JPEG of dots in red, green and blue; nothing where there are too many. */
export type ToJpeg = (dots: Uint8Array, width: number, height: number) => Promise<Uint8Array | undefined>;

const picturesIn = ({ context }: PDFDocument) =>
  context
    .enumerateIndirectObjects()
    .flatMap(([reference, object]) =>
      object instanceof PDFRawStream && nameIn(object.dict, 'Subtype') === 'Image'
        ? [{ reference, picture: object }]
        : []
    );
const sizeOf = ({ dict }: PDFRawStream) =>
  [numberIn(dict, 'Width') ?? 0, numberIn(dict, 'Height') ?? 0] as const;

const isPhoto = ({ dict }: PDFRawStream) => /DCTDecode|JPXDecode/.test(String(dict.lookup(named('Filter'))));
const isDots = ({ dict }: PDFRawStream) =>
  nameIn(dict, 'Filter') === 'FlateDecode' &&
  nameIn(dict, 'ColorSpace') === 'DeviceRGB' &&
  numberIn(dict, 'BitsPerComponent') === 8;

/** The sizes that only photos have here: drawings would lose fine lines as one. */
export function photosIn(document: PDFDocument) {
  const sizesOf = (isMeant: (picture: PDFRawStream) => boolean) =>
    new Set(
      picturesIn(document).flatMap(({ picture }) => (isMeant(picture) ? [sizeOf(picture).join()] : []))
    );
  const others = sizesOf(isDots);
  return new Set([...sizesOf(isPhoto)].filter((size) => !others.has(size)));
}

/** A photo from which the engine has removed something holds each of its dots, and is ten times as large. */
export async function compressPhotos(document: PDFDocument, photos: Set<string>, toJpeg: ToJpeg) {
  for (const { reference, picture } of picturesIn(document)) {
    const { dict, contents } = picture;
    if (!isDots(picture) || !photos.has(sizeOf(picture).join())) continue;
    const jpeg = await toJpeg(decodePDFRawStream(picture).decode(), ...sizeOf(picture));
    if (!jpeg || jpeg.length >= contents.length) continue;
    const smaller = dict.clone(document.context);
    smaller.set(named('Filter'), named('DCTDecode'));
    smaller.delete(named('DecodeParms'));
    document.context.assign(reference, PDFRawStream.of(smaller, jpeg));
  }
}
