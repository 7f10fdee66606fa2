import { extname } from 'node:path';
import sharp from 'sharp';
import type { CompanyAccess } from '../core/access.ts';
import { FileAnswer, type Upload } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { drawXmlFile } from '../invoices/pdf.ts';
import { putOnPages } from '../invoices/source-pdf.ts';
import type { CandidateRow } from './candidates.ts';

/** What an invoice's document can be, by the ending of its name; what the sender says of it doesn't count. */
const uploadable: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.tif': 'image/tiff',
  '.tiff': 'image/tiff'
};
const largestSource = 20 * 1024 * 1024;

/** Over the network for e-invoices, XML comes, too. */
const types: Record<string, string> = { ...uploadable, '.xml': 'application/xml' };

export const typeOfSource = (name: string) =>
  types[extname(name).toLowerCase()] ?? 'application/octet-stream';

export function refuseUnusable({ name, size }: Pick<Upload, 'name' | 'size'>) {
  if (!(extname(name).toLowerCase() in uploadable)) {
    throw new Refusal(415, 'FILE_UNSUPPORTED', `${name} is neither a PDF nor a picture`);
  }
  if (size > largestSource) throw new Refusal(413, 'FILE_TOO_LARGE', `${name} is too large`);
}

/** The document as browsers can show it, which don't know TIFF; an e-invoice alone is drawn. */
export async function showSource(
  service: Service,
  company: Pick<CompanyAccess, 'region'>,
  { file_name: name, file_hash: hash }: CandidateRow
) {
  const { files } = service;
  const type = typeOfSource(name);
  if (type === 'application/xml') {
    const drawn = await drawXmlFile(service, company, hash);
    if (!drawn) throw new Refusal(422, 'NOT_DRAWN', `${name} can't be drawn`);
    return new FileAnswer(`${name}.pdf`, 'application/pdf', drawn, true);
  }
  if (type !== 'image/tiff') return new FileAnswer(name, type, { hash }, true);
  const scan = await files.bytes(hash);
  const { pages = 1 } = await sharp(scan).metadata();
  if (pages > 1) {
    return new FileAnswer(`${name}.pdf`, 'application/pdf', Buffer.from(await putOnPages(scan)), true);
  }
  return new FileAnswer(`${name}.png`, 'image/png', await sharp(scan).png().toBuffer(), true);
}
