/*
 * Reads a PDF page by page into words with their places, joins them to text and adds the
 * e-invoices attached to it. A page listed in `scans` is taken over as it is; another gives its
 * own letters, or, when these are few and it seems to be a picture, is drawn in grey and
 * recognised. A page that can't be read is noted with its reason while the others go on. All of
 * this shares one engine, whose document must stay open until the attachments are read, so closing
 * comes last.
 */
import { textOf, type Word } from './lines.ts';
import { openPdf, type PdfEngine as Engine } from './pdf-engine.ts';
import { decodeText } from './plain-text.ts';
import type { DocumentText, ReadPage } from './read-document.ts';
import { recognise } from './recognition.ts';
import { Unreadable, type UnreadableReason } from './unreadable.ts';

const longestDocument = 300;
/**
 * Pages beyond this keep the few letters they have and are marked as too slow.
 */
const mostScannedPages = 12;
/**
 * Looked at before a page is recognised, so a recognition that has begun may run past it.
 */
const recognitionMs = 30_000;
const largestAttachment = 10e6;
/** A page with fewer letters is a picture: scanners like to add a line of text to theirs. */
const fewLetters = 40;

export async function readPdf(bytes: Uint8Array, scans: ReadPage[]): Promise<DocumentText> {
  const { engine, document, failed, close } = await openPdf(bytes);
  try {
    // 4 is what PDFium reports for a password that is missing or wrong.
    if (!document) throw new Unreadable(engine.FPDF_GetLastError() === 4 ? 'encrypted' : 'damaged');
    const { pages, leftOut } = await readPages(engine, document, scans);
    return {
      format: 'pdf',
      text: pages.map(({ words }) => textOf(words)).join('\n\n'),
      pages,
      xml: attachedInvoices(engine, document),
      ...(leftOut && { leftOut })
    };
  } catch (error) {
    // Must come before `close`: a crash noted here keeps the engine from being used for the next
    // file.
    throw failed(error);
  } finally {
    close();
  }
}

async function readPages(engine: Engine, document: number, scans: ReadPage[]) {
  const count = engine.FPDF_GetPageCount(document);
  const pages: ReadPage[] = [];
  const recogniseUntil = Date.now() + recognitionMs;
  // The first reason stays: in a document of 301 pages, a damaged page later on doesn't replace
  // "too-large".
  let leftOut: DocumentText['leftOut'] = count > longestDocument ? 'too-large' : undefined;
  let scanned = 0;
  // The others can still be read.
  const leaveOut = (number: number, failure: UnreadableReason) => {
    leftOut ??= failure;
    pages.push({ number, width: 0, height: 0, words: [], failure });
  };

  for (let index = 0; index < Math.min(count, longestDocument); index++) {
    const number = index + 1;
    const known = scans.find((scan) => scan.number === number);
    if (known) {
      pages.push(known);
      continue;
    }
    const page = loadPage(engine, document, index);
    if (!page) {
      leaveOut(number, 'damaged');
      continue;
    }
    try {
      const read = readWords(engine, page);
      const letters = read.words.reduce((sum, { text }) => sum + text.length, 0);
      const scale = letters < fewLetters ? scaleOfScan(engine, page, read.width) : undefined;
      // The words read so far are kept, and `finally` closes the page in spite of `continue`.
      if (scale && (scanned === mostScannedPages || Date.now() > recogniseUntil)) {
        leftOut ??= 'too-slow';
        pages.push({ number, ...read, failure: 'too-slow' });
        continue;
      }
      if (scale) {
        // Counted before the attempt, so that failed recognitions use up the limit as well.
        scanned += 1;
        read.words = (await recognise(drawPage(engine, page, read, scale), read.width)).words;
      }
      pages.push({ number, ...read, ...(scale && { isScan: true }) });
    } catch (error) {
      if (!(error instanceof Unreadable)) throw error;
      leaveOut(number, error.reason);
    } finally {
      engine.FPDF_ClosePage(page);
    }
  }
  // Without a single word there is nothing to hand over in part. A document that is merely blank
  // has no reason set and gives empty text.
  if (leftOut && !pages.some(({ words }) => words.length)) throw new Unreadable(leftOut);
  return { pages, leftOut };
}

/** What was typed into form fields is text of the page only once they are pressed into it. */
function loadPage(engine: Engine, document: number, index: number) {
  const page = engine.FPDF_LoadPage(document, index);
  if (!page || !engine.FPDFPage_GetAnnotCount(page)) return page;
  // Flattening changes the page in the document, so it is closed and loaded again for its text to
  // include the fields.
  engine.FPDFPage_Flatten(page, 0);
  engine.FPDF_ClosePage(page);
  return engine.FPDF_LoadPage(document, index);
}

/** The words of a page, upright as it is read: scanned and landscape pages are often stored turned. */
function readWords(engine: Engine, page: number) {
  const { pdfium } = engine;
  const { malloc, free } = pdfium.wasmExports;
  const [width, height] = [engine.FPDF_GetPageWidthF(page), engine.FPDF_GetPageHeightF(page)];
  const turn = engine.FPDFPage_GetRotation(page);
  const text = engine.FPDFText_LoadPage(page);
  // Four floats of 4 bytes each: left, top, right, bottom. `box >> 2` below makes the address an
  // index into the floats.
  const box = malloc(16);
  const words: Word[] = [];
  let word: Word | undefined;
  let wasGuessed = false;
  try {
    for (let index = 0; index < engine.FPDFText_CountChars(text); index++) {
      const code = engine.FPDFText_GetUnicode(text, index);
      // A number beyond Unicode would make `fromCodePoint` throw a RangeError, which `failed`
      // takes for a damaged file.
      const letter = String.fromCodePoint(code > 0x10ffff ? 0xfffd : code);
      if (code < 33 || /[\s\u00ad\ufffe\uffff]/.test(letter)) {
        // The engine also guesses blanks, wrongly so between figures of even width: "1 16.400,00".
        if (engine.FPDFText_IsGenerated(text, index)) wasGuessed = true;
        else word = undefined;
        continue;
      }
      engine.FPDFText_GetLooseCharBox(text, index, box);
      const [left, top, right, bottom] = pdfium.HEAPF32.subarray(box >> 2, (box >> 2) + 4) as unknown as Box;
      const place = placeAsShown([left, top, right, bottom], turn, width, height);
      if (!word || !continues(word, letter, place, wasGuessed)) {
        word = { text: '', ...place };
        words.push(word);
      }
      wasGuessed = false;
      word.text += letter;
      // Grows to the right end of the new letter and never shrinks, even if that letter lies
      // within the word.
      word.w = Math.max(word.w, place.x + place.w - word.x);
      // A minus in front says nothing of the word's height.
      if (word.h < place.h / 2) Object.assign(word, { y: place.y, h: place.h });
    }
  } finally {
    free(box);
    engine.FPDFText_ClosePage(text);
  }
  const isOnPage = ({ x, y, w, h }: Word) => x + w > 0 && y + h > 0 && x < width && y < height;
  // Some programs print bold text by printing it again.
  const once = new Map(words.map((one) => [`${one.text} ${Math.round(one.x)} ${Math.round(one.y)}`, one]));
  // Places are compared in whole points: copies at 100.1 and 100.4 become one word, which keeps
  // its first position in the order.
  return { width, height, words: [...once.values()].filter(isOnPage) };
}

type Box = [left: number, top: number, right: number, bottom: number];
type Place = { x: number; y: number; w: number; h: number };

/**
 * At a height of 10, a letter may follow at a gap of up to 6 points. After a guessed blank it is
 * 1.5 between figures and 0 otherwise, so a guess splits words unless they touch. A step back of
 * more than 10 begins a new word.
 */
function continues(word: Word, letter: string, place: Place, wasGuessed: boolean) {
  const gap = place.x - word.x - word.w;
  const isFigure = /[\d.,-]$/.test(word.text) && /[\d.,-]/.test(letter);
  const widestGap = wasGuessed ? (isFigure ? 0.15 : 0) : 0.6;
  // Of fonts that don't tell their height we get that of the letter: a hyphen has hardly any.
  const height = Math.max(word.h, place.h);
  // Middles are compared, not upper edges, so that a low sign such as a comma stays with its word.
  const sinks = place.y + place.h / 2 - word.y - word.h / 2;
  return gap <= height * widestGap && gap >= -height && Math.abs(sinks) <= height * 0.6;
}

/**
 * PDF boxes count upwards from the lower left, places downwards from the upper left; `turn` is in
 * quarters clockwise, width and height are those of the turned page. On an unturned page 800 high,
 * a box from 690 to 700 gets y 100 and h 10.
 */
function placeAsShown([left, top, right, bottom]: Box, turn: number, width: number, height: number): Place {
  const [across, down] = [right - left, top - bottom];
  if (turn === 1) return { x: bottom, y: left, w: down, h: across };
  if (turn === 2) return { x: width - right, y: bottom, w: across, h: down };
  if (turn === 3) return { x: width - top, y: height - right, w: down, h: across };
  return { x: left, y: height - top, w: across, h: down };
}

/** How much a page without text is enlarged for being recognised; undefined when it shows nothing. */
function scaleOfScan(engine: Engine, page: number, width: number) {
  const { pdfium } = engine;
  const count = engine.FPDFPage_CountObjects(page);
  const size = pdfium.wasmExports.malloc(8);
  // The widest picture decides, at two pixels drawn for each of its own: 900 pixels on a page 600
  // points wide give 3, while 300 would give 1 and are raised to 1.5.
  let pixels = 0;
  for (let index = 0; index < Math.min(count, 500); index++) {
    const object = engine.FPDFPage_GetObject(page, index);
    if (engine.FPDFImageObj_GetImagePixelSize(object, size, size + 4)) {
      pixels = Math.max(pixels, pdfium.HEAPU32[size >> 2]!);
    }
  }
  pdfium.wasmExports.free(size);
  // A coarse picture is only blurred by enlarging it much.
  if (pixels) return Math.min(3.5, Math.max(1.5, (2 * pixels) / width));
  // Letters can be drawn as shapes.
  return count > 20 ? 3 : undefined;
}

/** The page as a grey picture in the plainest format there is. */
function drawPage(engine: Engine, page: number, size: { width: number; height: number }, wanted: number) {
  // Holds the longer side to 3500 pixels: a page of 1000 by 2000 points wanted at 3 is drawn at
  // 1.75.
  const scale = Math.min(wanted, 3500 / Math.max(size.width, size.height));
  const [width, height] = [Math.round(size.width * scale), Math.round(size.height * scale)];
  const bitmap = engine.FPDFBitmap_CreateEx(width, height, 1, 0, 0);
  try {
    engine.FPDFBitmap_FillRect(bitmap, 0, 0, width, height, 0xffffffff);
    engine.FPDF_RenderPageBitmap(bitmap, page, 0, 0, width, height, 0, 0x08 | 0x01);
    const [start, stride] = [engine.FPDFBitmap_GetBuffer(bitmap), engine.FPDFBitmap_GetStride(bitmap)];
    // The head of a binary PGM: size, then the value of white. One byte for each pixel must
    // follow, without gaps.
    const head = Buffer.from(`P5\n${width} ${height}\n255\n`);
    const picture = Buffer.alloc(head.length + width * height);
    picture.set(head);
    // Rows are copied one by one because a row of the bitmap can be longer in memory than the
    // picture is wide.
    for (let row = 0; row < height; row++) {
      const from = start + row * stride;
      picture.set(engine.pdfium.HEAPU8.subarray(from, from + width), head.length + row * width);
    }
    return picture;
  } finally {
    engine.FPDFBitmap_Destroy(bitmap);
  }
}

/** The e-invoices that a PDF carries along. */
function attachedInvoices(engine: Engine, document: number) {
  const { pdfium } = engine;
  const { malloc, free } = pdfium.wasmExports;
  const found: string[] = [];
  const size = malloc(4);
  for (let index = 0; index < Math.min(engine.FPDFDoc_GetAttachmentCount(document), 20); index++) {
    const attachment = engine.FPDFDoc_GetAttachment(document, index);
    // Without a buffer this call only tells the length, which is checked before memory is taken
    // for it.
    engine.FPDFAttachment_GetFile(attachment, 0, 0, size);
    const length = pdfium.HEAPU32[size >> 2]!;
    if (!length || length > largestAttachment) continue;
    const buffer = malloc(length);
    engine.FPDFAttachment_GetFile(attachment, buffer, length, size);
    // HEAPU8 is looked up after `malloc`, as memory that grows leaves older views empty; `slice`
    // copies the bytes before they are freed.
    const text = decodeText(pdfium.HEAPU8.slice(buffer, buffer + length));
    // The name may bear a prefix, as in "<rsm:CrossIndustryInvoice>", but must end there:
    // "<InvoiceLine>" alone doesn't count.
    if (/<[\w:]*(CrossIndustryInvoice|CrossIndustryDocument|Invoice|CreditNote)[\s>]/.test(text))
      found.push(text);
    free(buffer);
  }
  free(size);
  return found;
}
