import type { PdfDocumentObject, Rect } from '@embedpdf/models';
import { prepareRedaction } from '#documents/pdf/prepare-redaction.ts';
import { cleanRedacted } from '#documents/pdf/redaction.ts';
import {
  edgesOf,
  readLetters,
  readMarked,
  touches,
  type Edges,
  type Engine,
  type Letter
} from './marked-letters.ts';

/** Nothing was removed, since a mark would have left its text (`NOT_REDACTED`) or other text would have gone as well. */
export class RedactionRefused extends Error {
  readonly code: 'NOT_REDACTED' | 'TOO_MUCH_REDACTED';

  constructor(code: RedactionRefused['code']) {
    super(`The engine would redact wrongly: ${code}`);
    this.code = code;
  }
}

/** Removes for good what the marks in a PDF cover, wherever its file holds it. */
export async function redact(pdf: Uint8Array, engine: Engine): Promise<Uint8Array> {
  const { pdf: prepared, areas } = await prepareRedaction(pdf);
  const pages = new Set(areas.map(({ page }) => page - 1));
  const before = new Map<number, Awaited<ReturnType<typeof readMarked>> & { picture: Picture }>();
  const written = await withDocument(engine, prepared, async (document) => {
    for (const index of pages) {
      const marked = await readMarked(engine, document, index);
      before.set(index, { ...marked, picture: await drawPage(engine, document, index) });
    }
    for (const index of pages) {
      const isDone = await engine.applyAllRedactions(document, document.pages[index]!).toPromise();
      if (!isDone) throw new RedactionRefused('NOT_REDACTED');
    }
    return new Uint8Array(await engine.saveAsCopy(document).toPromise());
  });
  const texts = [...before.values()].flatMap((page) => page.texts);
  const redacted = await cleanRedacted(written, areas, texts);
  await withDocument(engine, redacted, async (document) => {
    for (const [index, { kept, possible, picture, marks }] of before) {
      const letters = await readLetters(engine, document, index);
      if (hasMore(letters, possible)) throw new RedactionRefused('NOT_REDACTED');
      const looksOther = differ(picture, await drawPage(engine, document, index), marks);
      if (looksOther || hasMore(kept, letters)) throw new RedactionRefused('TOO_MUCH_REDACTED');
    }
  });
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

const drawPage = (engine: Engine, document: PdfDocumentObject, pageIndex: number): Promise<Picture> =>
  engine.renderPageRaw(document, document.pages[pageIndex]!, { scaleFactor: 1 }).toPromise();

const square = 8;

/** Whether a page looks different beside its marks. Letters may have moved by a fraction of a point. */
function differ(before: Picture, after: Picture, marks: Rect[]) {
  let different = 0;
  for (let top = 0; top + square <= before.height; top += square) {
    for (let left = 0; left + square <= before.width; left += square) {
      const place = { left, top, right: left + square, bottom: top + square };
      if (marks.some((mark) => touches(edgesOf(mark), place, 2))) continue;
      if (Math.abs(lightIn(before, place) - lightIn(after, place)) > 32) different += 1;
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
