import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import decodeHeic from 'heic-decode';
import sharp, { type Sharp } from 'sharp';
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader';
import { drawPages, type Pixels } from '#documents/reading/draw-pages.ts';
import { decodeText } from '#documents/reading/plain-text.ts';
import { readDocument } from '#documents/reading/read-document.ts';
import { Refusal } from '../core/refusal.ts';
import { readJournal, readReceiptRecord, type ReceiptFacts } from './journal.ts';

/** What a receipt's file holds. */
export type ReadFile = {
  /** What its QR codes say. */
  codes: string[];
  /** What its words say; nothing where they are still to be recognised. */
  facts?: ReceiptFacts;
  /** Photos and scans, upright and as every browser shows them. */
  picture?: Uint8Array;
};

/** Larger pictures would need more memory than a thread has. */
const limitInputPixels = 60_000_000;
/** Enough for the densest code of a receipt that fills the photo; the full size is tried where this fails. */
const usualSide = 2200;

/** Reads the file of a fiscal receipt, by its content and not by its name. Made for a worker thread. */
export async function readReceiptFile(bytes: Uint8Array): Promise<ReadFile> {
  const head = Buffer.from(bytes.subarray(0, 1024)).toString('latin1');
  if (head.includes('%PDF-')) return readPdfReceipt(bytes);
  if (/^....ftyp(heic|heix|hevc|hevx|mif1|msf1)/s.test(head)) return readPicture(await openHeic(bytes));
  if (/^(\x89PNG|\xff\xd8\xff|RIFF....WEBP)/s.test(head)) {
    return readPicture(sharp(bytes, { limitInputPixels }).rotate());
  }
  if (head.includes('\0') && !/^(\xff\xfe|\xfe\xff)/.test(head)) throw unreadable();
  const text = decodeText(bytes).replace(/^\ufeff/, '');
  if (!/^\s*[[{]/.test(text)) return { codes: addressesIn(text), facts: readJournal(text) };
  try {
    return { codes: addressesIn(text), facts: readReceiptRecord(JSON.parse(text)) };
  } catch {
    throw unreadable();
  }
}

/** Reads the words of a photo, which takes seconds. */
export async function recogniseReceipt(picture: Uint8Array) {
  const read = await readDocument({ file: picture, name: 'receipt.jpg' });
  return readJournal(read.isRead ? read.text : '');
}

const unreadable = () =>
  new Refusal(422, 'RECEIPT_UNREADABLE', 'No fiscal receipt could be read from this file');

/** Receipts sent by mail have the code's address as a link or in words, too. */
const addressesIn = (text: string) => text.match(/https:\/\/[^\s"'<>]+[?&]vl=[^\s"'<>]+/g) ?? [];

async function openHeic(bytes: Uint8Array) {
  try {
    const { data, width, height } = await decodeHeic({ buffer: bytes });
    // The library turns them upright itself.
    return sharp(data, { raw: { width, height, channels: 4 }, limitInputPixels });
  } catch {
    throw unreadable();
  }
}

async function readPicture(picture: Sharp): Promise<ReadFile> {
  try {
    const small = picture
      .clone()
      .resize({ width: usualSide, height: usualSide, fit: 'inside', withoutEnlargement: true });
    const codes = await readCodes(await pixelsOf(small));
    return {
      codes: codes.length > 0 ? codes : await readCodes(await pixelsOf(picture)),
      picture: await small.flatten({ background: 'white' }).jpeg({ quality: 82 }).toBuffer()
    };
  } catch {
    throw unreadable();
  }
}

async function pixelsOf(picture: Sharp): Promise<Pixels> {
  const { data, info } = await picture.clone().ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return { data: new Uint8ClampedArray(data), width: info.width, height: info.height };
}

let isPrepared: Promise<unknown> | undefined;

async function readCodes(pixels: Pixels) {
  isPrepared ??= prepare();
  await isPrepared;
  const found = await readBarcodes(pixels as ImageData, { formats: ['QRCode'], tryHarder: true });
  return found.filter(({ isValid }) => isValid).map(({ text }) => text);
}

/** Without its own program file the library would ask for it outside. */
async function prepare() {
  const program = createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm');
  const bytes = await readFile(program);
  await prepareZXingModule({
    overrides: { wasmBinary: new Uint8Array(bytes).buffer },
    fireImmediately: true
  });
}

const mostPages = 5;

async function readPdfReceipt(bytes: Uint8Array): Promise<ReadFile> {
  const read = await readDocument({ file: bytes, name: 'receipt.pdf' });
  if (!read.isRead && read.reason === 'encrypted')
    throw new Refusal(422, 'FILE_ENCRYPTED', 'This PDF has a password');
  if (!read.isRead && read.reason === 'damaged') throw unreadable();
  // The code alone will do, as where no program recognises the words of a scan.
  const text = read.isRead ? read.text : '';
  const facts = text ? readJournal(text) : undefined;
  const written = addressesIn(text);
  let firstPage: Pixels | undefined;
  for await (const page of drawPages(bytes, { largestSide: usualSide, mostPages })) {
    firstPage ??= page;
    const codes = [...written, ...(await readCodes(page))];
    if (codes.length > 0) return { codes, facts, picture: await savePage(firstPage) };
  }
  return { codes: written, facts, picture: firstPage && (await savePage(firstPage)) };
}

const savePage = ({ data, width, height }: Pixels) =>
  sharp(data, { raw: { width, height, channels: 4 } })
    .flatten({ background: 'white' })
    .jpeg({ quality: 82 })
    .toBuffer();
