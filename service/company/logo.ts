import sharp, { type Sharp } from 'sharp';
import { getCompanyLogo, getSharedLogo, logoLimits, uploadCompanyLogo } from '#contract/company-settings.ts';
import { fillPath } from '#contract/endpoint.ts';
import type { Database } from '../core/database.ts';
import { defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import { FileAnswer, handleSlowly, serviceBase } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';

defineTables('company-logos', [
  `CREATE TABLE company_logos (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
     hash TEXT NOT NULL,
     -- Smaller, as a data address: drawing an invoice doesn't wait for files.
     printed TEXT NOT NULL
   );
   CREATE INDEX company_logos_by_hash ON company_logos (hash);`
]);
defineFileReference('company_logos', 'hash');

/** Fine enough for the largest logo on paper. */
const printedSide = 640;

handleSlowly(getCompanyLogo, async ({ db, service, company, query: { size } }) => {
  const logo = db.one<{ hash: string }>('SELECT hash FROM company_logos WHERE company_id = :companyId', {
    companyId: company.id
  });
  if (!logo) throw notFound('This logo');
  if (!size) return new FileAnswer('logo.png', 'image/png', logo, true);
  const picture = await service.files.bytes(logo.hash);
  return new FileAnswer('logo.png', 'image/png', await shrink(sharp(picture), size), true);
});

/** In badges on fine screens. */
const badgeSide = 96;

handleSlowly(getSharedLogo, async ({ db, service, params: { logoHash: hash } }) => {
  if (!db.one('SELECT 1 FROM company_logos WHERE hash = :hash', { hash })) throw notFound('This logo');
  const picture = await service.files.bytes(hash);
  return new FileAnswer('logo.png', 'image/png', await shrink(sharp(picture), badgeSide), true);
});

/** Where others see a company's logo; empty where it has none. */
export function logoUrlOf(db: Database, companyId: string) {
  const logo = db.one<{ hash: string }>('SELECT hash FROM company_logos WHERE company_id = :companyId', {
    companyId
  });
  return logo ? serviceBase + fillPath(getSharedLogo.path, { logoHash: logo.hash }) : '';
}

handleSlowly(uploadCompanyLogo, async ({ db, service, company, uploads, storeFile, change, emit }) => {
  const upload = uploads.find(({ field }) => field === 'file');
  if (!upload) throw new Refusal(400, 'LOGO_REQUIRED', 'A logo image is required');
  if (upload.size === 0) throw new Refusal(400, 'LOGO_EMPTY', 'The logo file is empty');
  if (upload.size > logoLimits.bytes) throw new Refusal(413, 'LOGO_SIZE', 'The logo is larger than 5 MB');
  const picture = await readPicture(await service.files.bytes(upload.hash));
  // Written anew: what else a file may carry, such as the place where a photo was taken, isn't kept.
  const { hash } = await storeFile(await picture.clone().png().toBuffer());
  const small = await shrink(picture.clone(), printedSide);

  change(() => {
    const earlier = db.one<{ hash: string }>('SELECT hash FROM company_logos WHERE company_id = :companyId', {
      companyId: company.id
    });
    db.run('INSERT OR REPLACE INTO company_logos (company_id, hash, printed) VALUES (:id, :hash, :printed)', {
      id: company.id,
      hash,
      printed: `data:image/png;base64,${small.toString('base64')}`
    });
    if (earlier) emit('file.dropped', earlier);
  });
});

/** Refuses with LOGO_FORMAT, _DIMENSIONS or _INVALID what can't be drawn on paper. */
export async function readPicture(file: Buffer) {
  const picture = sharp(file).autoOrient();
  const { format, width, height } = await picture.metadata().catch(() => {
    throw new Refusal(415, 'LOGO_FORMAT', 'Only PNG and JPEG images can be a logo');
  });
  if (format !== 'png' && format !== 'jpeg') {
    throw new Refusal(415, 'LOGO_FORMAT', 'Only PNG and JPEG images can be a logo');
  }
  if (Math.max(width, height) > logoLimits.side) {
    throw new Refusal(400, 'LOGO_DIMENSIONS', `No side of a logo may exceed ${logoLimits.side} pixels`);
  }
  await picture.stats().catch(() => {
    throw new Refusal(400, 'LOGO_INVALID', 'This is not a valid image');
  });
  return picture;
}

const shrink = (picture: Sharp, side: number) =>
  picture.resize({ width: side, height: side, fit: 'inside', withoutEnlargement: true }).png().toBuffer();

/** As a data address, for paper. */
export const findPrintedLogo = (db: Database, companyId: string) =>
  db.one<{ printed: string }>('SELECT printed FROM company_logos WHERE company_id = :companyId', {
    companyId
  })?.printed;
