import { buffer } from 'node:stream/consumers';
import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import type { Service } from '../core/service.ts';
import type { InvoiceRow } from './store.ts';

/** The width of A4 in points. */
const pageWidth = 595;

/** What came on paper or by mail, past the exchange, is shown as the supplier wrote it; a picture on a page of its own. */
export async function findSourcePdf({ db, files }: Service, invoice: InvoiceRow) {
  if (invoice.sales_type === 'sales' || invoice.e_invoice_id !== null) return;
  const source = db.one<{ type: string; hash: string }>(
    'SELECT type, hash FROM invoice_attachments WHERE invoice_id = :id LIMIT 1',
    { id: invoice.id }
  );
  if (!source || source.type === 'application/pdf') return source;
  const { data, info } = await sharp(await buffer(files.read(source.hash)))
    .rotate()
    .flatten({ background: 'white' })
    .jpeg({ quality: 90 })
    .toBuffer({ resolveWithObject: true });
  const document = await PDFDocument.create();
  const size = { width: pageWidth, height: (pageWidth * info.height) / info.width };
  document
    .addPage([size.width, size.height])
    .drawImage(await document.embedJpg(data), { x: 0, y: 0, ...size });
  return document.save();
}
