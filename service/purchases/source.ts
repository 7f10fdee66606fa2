import { extname } from 'node:path';
import { buffer } from 'node:stream/consumers';
import sharp from 'sharp';
import { FileAnswer, type Upload } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import type { CandidateRow } from './candidates.ts';

/** What an invoice's document can be, by the ending of its name; what the sender says of it doesn't count. */
const types: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.tif': 'image/tiff',
  '.tiff': 'image/tiff'
};
const largestSource = 20 * 1024 * 1024;

export const typeOfSource = (name: string) =>
  types[extname(name).toLowerCase()] ?? 'application/octet-stream';

export function refuseUnusable({ name, size }: Pick<Upload, 'name' | 'size'>) {
  if (!(extname(name).toLowerCase() in types)) {
    throw new Refusal(415, 'FILE_UNSUPPORTED', `${name} is neither a PDF nor a picture`);
  }
  if (size > largestSource) throw new Refusal(413, 'FILE_TOO_LARGE', `${name} is too large`);
}

/** The document as browsers can show it, which don't know TIFF. */
export async function showSource({ files }: Service, { file_name: name, file_hash: hash }: CandidateRow) {
  const type = typeOfSource(name);
  if (type !== 'image/tiff') return new FileAnswer(name, type, { hash }, true);
  const picture = await sharp(await buffer(files.read(hash)))
    .png()
    .toBuffer();
  return new FileAnswer(`${name}.png`, 'image/png', picture, true);
}
