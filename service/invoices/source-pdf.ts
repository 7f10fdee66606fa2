import { PDFDocument } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import type { CompanyAccess } from '../core/access.ts';
import type { Service } from '../core/service.ts';
import { drawXmlFile } from './pdf.ts';
import { findSource, type InvoiceRow } from './store.ts';

/** The width of A4 in points. */
const pageWidth = 595;

/** What came on paper or by mail, past the exchange, is shown as the supplier wrote it; a picture on a page of its own. */
export async function findSourcePdf(
  service: Service,
  company: Pick<CompanyAccess, 'region'>,
  invoice: InvoiceRow
) {
  const { db, files } = service;
  const source = invoice.sales_type === 'purchase' ? findSource(db, invoice.id) : undefined;
  if (!source) return;
  if (source.type === 'application/xml') return drawXmlFile(service, company, source.hash);
  if (source.type === 'application/pdf') return source;
  return putOnPages(await files.bytes(source.hash));
}

/** Scanners write several pages into one picture. */
export async function putOnPages(picture: Uint8Array) {
  const { pages = 1 } = await sharp(picture).metadata();
  const document = await PDFDocument.create();
  for (let page = 0; page < pages; page += 1) {
    const { data, info } = await sharp(picture, { page })
      .rotate()
      .flatten({ background: 'white' })
      .jpeg({ quality: 90 })
      .toBuffer({ resolveWithObject: true });
    const size = { width: pageWidth, height: (pageWidth * info.height) / info.width };
    document
      .addPage([size.width, size.height])
      .drawImage(await document.embedJpg(data), { x: 0, y: 0, ...size });
  }
  return document.save();
}
