import type { PdfDocumentObject } from '@embedpdf/models';
import type { PagePicture } from '#documents/pdf/page-picture.ts';
import { compressPhotos, type ToJpeg } from '#documents/pdf/photos.ts';
import { prepareRedaction } from '#documents/pdf/prepare-redaction.ts';
import { cleanRedacted } from '#documents/pdf/redaction.ts';
import {
  readLetters,
  readMarked,
  touches,
  wordsOf,
  type Edges,
  type Engine,
  type Letter,
  type Marked
} from './marked-letters.ts';

/**
 * Nothing was removed: on some `pages`, counted from 0, a mark would have left its text, or other things would have gone as
 * well.
 */
export class RedactionRefused extends Error {
  readonly code = 'REDACTION_REFUSED';
  readonly pages: number[];

  constructor(pages: number[]) {
    super('The engine would redact wrongly');
    this.pages = pages;
  }
}

/**
 * Removes for good what the marks in a PDF cover, wherever its file holds it. Of the pages `asPictures` it leaves nothing but
 * a picture, and the other words to be found in it.
 */
export async function redact(
  pdf: Uint8Array,
  engine: Engine,
  asPictures: number[] = []
): Promise<Uint8Array> {
  const { pdf: prepared, areas, unfit, photos } = await prepareRedaction(pdf);
  const refused = new Set(unfit.filter((index) => !asPictures.includes(index)));
  const marked = new Map<number, Marked>();
  const written = await withDocument(engine, prepared, async (document) => {
    for (const index of new Set(areas.map(({ page }) => page - 1)))
      marked.set(index, await readMarked(engine, document, index));
    for (const index of marked.keys()) {
      if (asPictures.includes(index) || refused.has(index)) continue;
      const isDone = await engine.applyAllRedactions(document, document.pages[index]!).toPromise();
      if (!isDone) refused.add(index);
    }
    return new Uint8Array(await engine.saveAsCopy(document).toPromise());
  });
  const looks = new Map<number, Picture>();
  const pictures: PagePicture[] = [];
  await withDocument(engine, pdf, async (document) => {
    for (const [index, page] of marked) {
      if (asPictures.includes(index)) pictures.push(await photograph(engine, document, index, page));
      else looks.set(index, await drawPage(engine, document, index));
    }
  });
  const texts = [...marked.values()].flatMap((page) => page.texts);
  const redacted = await cleanRedacted(written, areas, texts, pictures, (document) =>
    compressPhotos(document, photos, toJpeg)
  );
  await withDocument(engine, redacted, async (document) => {
    for (const [index, look] of looks) {
      const { kept, possible, places } = marked.get(index)!;
      const letters = await readLetters(engine, document, index);
      const looksOther = differ(look, await drawPage(engine, document, index), places);
      if (looksOther || hasMore(letters, possible) || hasMore(kept, letters)) refused.add(index);
    }
  });
  if (refused.size) throw new RedactionRefused([...refused]);
  return redacted;
}

async function withDocument<Result>(
  engine: Engine,
  pdf: Uint8Array,
  work: (document: PdfDocumentObject) => Promise<Result>
) {
  const file = { id: crypto.randomUUID(), content: pdf.slice().buffer };
  // As the viewer does it: on turned pages the engine mistakes the places of marks.
  const document = await engine.openDocumentBuffer(file, { normalizeRotation: true }).toPromise();
  try {
    return await work(document);
  } finally {
    await engine.closeDocument(document).toPromise();
  }
}

type Picture = { width: number; height: number; data: ArrayLike<number> };

const drawPage = (engine: Engine, document: PdfDocumentObject, pageIndex: number, scaleFactor = 1) =>
  engine.renderPageRaw(document, document.pages[pageIndex]!, { scaleFactor }).toPromise();

/** As in a good scan; of more dots in all, some browsers make an empty picture. */
const dotsPerPoint = 300 / 72;
const mostDots = 16_000_000;

/** A page as it looks, black where it is marked, with the words that stay. */
async function photograph(
  engine: Engine,
  document: PdfDocumentObject,
  page: number,
  { places, kept }: Marked
): Promise<PagePicture> {
  const { width, height } = document.pages[page]!.size;
  const scale = Math.min(dotsPerPoint, Math.sqrt(mostDots / (width * height)));
  const picture = await drawPage(engine, document, page, scale);
  const pen = paint(picture);
  pen.scale(scale, scale);
  for (const { left, top, right, bottom } of places) pen.fillRect(left, top, right - left, bottom - top);
  return { page, jpeg: await jpegOf(pen), words: wordsOf(kept) };
}

function paint({ width, height, data }: Picture) {
  const pen = new OffscreenCanvas(width, height).getContext('2d')!;
  pen.putImageData(new ImageData(new Uint8ClampedArray(data), width), 0, 0);
  return pen;
}

async function jpegOf({ canvas }: OffscreenCanvasRenderingContext2D) {
  const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
  return new Uint8Array(await jpeg.arrayBuffer());
}

const toJpeg: ToJpeg = async (dots, width, height) => {
  if (width * height > mostDots) return;
  const data = new Uint8ClampedArray(width * height * 4).fill(255);
  for (let from = 0, to = 0; from < dots.length; to += 1) if (to % 4 < 3) data[to] = dots[from++]!;
  return jpegOf(paint({ width, height, data }));
};

const square = 8;

/** Whether a page looks different beside some places. Letters may have moved by a fraction of a point. */
function differ(before: Picture, after: Picture, places: Edges[]) {
  let different = 0;
  for (let top = 0; top + square <= before.height; top += square) {
    for (let left = 0; left + square <= before.width; left += square) {
      const here = { left, top, right: left + square, bottom: top + square };
      if (places.some((place) => touches(place, here, 2))) continue;
      if (Math.abs(lightIn(before, here) - lightIn(after, here)) > 32) different += 1;
    }
  }
  return different > 3;
}

function lightIn({ width, data }: Picture, { left, top, right, bottom }: Edges) {
  let light = 0;
  for (let y = top; y < bottom; y += 1) {
    for (let x = left; x < right; x += 1) {
      const at = (y * width + x) * 4;
      light += data[at]! + data[at + 1]! + data[at + 2]!;
    }
  }
  return light / (3 * square * square);
}

/** Words and their order tell nothing: the engine parts them. */
function hasMore(some: Letter[], others: Letter[]) {
  const left = new Map<string, number>();
  for (const { sign } of others) left.set(sign, (left.get(sign) ?? 0) + 1);
  return some.some(({ sign }) => {
    if (!/[\p{L}\p{N}]/u.test(sign)) return false;
    left.set(sign, (left.get(sign) ?? 0) - 1);
    return left.get(sign)! < 0;
  });
}
