import { randomBytes } from 'node:crypto';
import { getPublicContent, getPublicShare, openPublicShare, type PublicShare } from '#contract/share.ts';
import { isAccountDelivery } from '#domain/delivery-link.ts';
import { isPassword } from '../account/passwords.ts';
import { hashSecret, isDisabled } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { workFor } from '../core/places.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { zipFiles } from '../drive/zip.ts';
import { listSharedFiles, stateOf, type LinkRow, type SharedFile } from './links.ts';
import { markedFile } from './watermark.ts';

const passMinutes = 60;
const tryMinutes = 15;
/** Of one address, and of all together: whoever has many addresses guesses no faster. */
const mostTries = { byAddress: 8, byLink: 40 };

/** A link that never was looks like one that was withdrawn. */
function findLink(db: Database, publicId: string) {
  const link = db.one<LinkRow>('SELECT * FROM share_links WHERE public_id = :publicId', { publicId });
  if (!link) throw new Refusal(404, 'SHARE_NOT_FOUND', 'This link leads nowhere');
  workFor(link.company_id);
  return link;
}

/** Whoever has opened it already looks on after the last view was used up. */
function refuseClosed(db: Database, link: LinkRow, now: string, { isOpened = false } = {}) {
  const state = stateOf(db, link, now);
  if (state === 'withdrawn') throw new Refusal(404, 'SHARE_NOT_FOUND', 'This link leads nowhere');
  if (isDisabled(db, link.company_id)) throw new Refusal(410, 'SHARE_RESTS', 'This link does not work now');
  if (state === 'empty') throw new Refusal(410, 'SHARE_EMPTY', 'Its files were deleted');
  if (state === 'expired') throw new Refusal(410, 'SHARE_EXPIRED', 'This link has expired');
  if (state === 'used-up' && !isOpened)
    throw new Refusal(410, 'SHARE_USED_UP', 'This link was opened too often');
}

/** Visitors choose their passes: the same one may open several links, and each has to be opened for itself. */
const hashOf = (link: LinkRow, pass: string) => hashSecret(`${link.id} ${pass}`);
const findPass = (db: Database, link: LinkRow, pass: string, now: string) =>
  db.one<{ expires_at: string }>(
    'SELECT expires_at FROM share_passes WHERE hash = :hash AND expires_at > :now',
    { hash: hashOf(link, pass), now }
  );
const hasPass = (db: Database, link: LinkRow, pass: string | undefined, now: string) =>
  pass !== undefined && findPass(db, link, pass, now) !== undefined;

const inlineTypes = /^(application\/pdf|image\/(png|jpeg|gif|webp|bmp))$/;
const previewOf = (type: string) =>
  !inlineTypes.test(type) ? 'unsupported' : type === 'application/pdf' ? 'pdf' : 'image';

function showShare(db: Database, link: LinkRow): PublicShare {
  const files = listSharedFiles(db, link);
  const [file] = files;
  const details = JSON.parse(link.details) as Partial<Pick<PublicShare, 'fiscal_receipt' | 'backup_meta'>>;
  const { name } = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :id', {
    id: link.company_id
  })!;
  const isDigest = link.kind === 'digest';
  return {
    kind: link.kind,
    document_name: isAccountDelivery(link) && file ? file.name : link.name,
    mime_type: isDigest ? '' : (file?.mime_type ?? ''),
    size_bytes: files.reduce((sum, { size }) => sum + size, 0),
    company_name: name,
    message: link.message,
    expires_at: link.expires_at,
    allow_download: Boolean(link.allow_download),
    preview: isDigest || !file ? 'unsupported' : previewOf(file.mime_type),
    documents: isDigest
      ? files.map(({ size, hash: _hash, ...document }) => ({ ...document, size_bytes: size }))
      : [],
    fiscal_receipt: details.fiscal_receipt ?? null,
    backup_meta: details.backup_meta ?? null
  };
}

handle(getPublicShare, ({ db, params, query, now }) => {
  const link = findLink(db, params.shareId);
  const isOpened = hasPass(db, link, query.pass, now);
  refuseClosed(db, link, now, { isOpened });
  return { has_password: link.password_hash !== null, share: isOpened ? showShare(db, link) : null };
});

handleSlowly(openPublicShare, async ({ db, params, body, device, now, change }) => {
  const link = findLink(db, params.shareId);
  const isOpened = hasPass(db, link, body.pass, now);
  refuseClosed(db, link, now, { isOpened });
  if (link.password_hash !== null && !isOpened) {
    refuseTooManyTries(db, link, device.ip, now);
    // Noted before the check: many tries at the same moment count, too.
    change(() => db.insert('share_tries', { link_id: link.id, ip: device.ip, at: now }));
    if (!(await isPassword(link.password_hash, body.password ?? ''))) {
      throw new Refusal(
        403,
        body.password ? 'WRONG_PASSWORD' : 'PASSWORD_REQUIRED',
        'The password is not right'
      );
    }
  }
  return change(() => {
    const current = findLink(db, params.shareId);
    const pass = body.pass ?? randomBytes(24).toString('base64url');
    const share = showShare(db, current);
    const known = findPass(db, current, pass, now);
    if (known) return { pass, pass_expires_at: known.expires_at, share };
    refuseClosed(db, current, now);
    const expiresAt = new Date(Date.parse(now) + passMinutes * 60_000).toISOString();
    db.run('UPDATE share_links SET views = views + 1 WHERE id = :id', { id: link.id });
    db.run('DELETE FROM share_tries WHERE link_id = :id AND ip = :ip', { id: link.id, ip: device.ip });
    db.run('DELETE FROM share_passes WHERE expires_at <= :now', { now });
    db.insert('share_passes', { hash: hashOf(link, pass), link_id: link.id, expires_at: expiresAt });
    return { pass, pass_expires_at: expiresAt, share };
  });
});

function refuseTooManyTries(db: Database, link: LinkRow, ip: string, now: string) {
  const since = new Date(Date.parse(now) - tryMinutes * 60_000).toISOString();
  const tries = db.one<{ total: number; here: number }>(
    `SELECT count(*) AS total, coalesce(sum(ip = :ip), 0) AS here
     FROM share_tries WHERE link_id = :id AND at > :since`,
    { id: link.id, ip, since }
  )!;
  if (tries.here < mostTries.byAddress && tries.total < mostTries.byLink) return;
  throw new Refusal(429, 'TOO_MANY_TRIES', 'Too many tries: wait a while', {
    headers: { 'Retry-After': String(tryMinutes * 60) }
  });
}

handleSlowly(getPublicContent, async ({ service, db, params, query, now }) => {
  const link = findLink(db, params.shareId);
  if (!hasPass(db, link, query.pass, now)) throw new Refusal(403, 'PASS_REQUIRED', 'Open the link first');
  refuseClosed(db, link, now, { isOpened: true });
  if (query.download && !link.allow_download) {
    throw new Refusal(403, 'DOWNLOAD_FORBIDDEN', 'The sender allows only looking at it');
  }
  const files = listSharedFiles(db, link);
  if (link.kind === 'digest' && !query.document_id) {
    if (!query.download) throw new Refusal(409, 'NO_PREVIEW', 'Open its documents one by one');
    const packed = await Promise.all(
      files.map(async (file) => ({ file, content: await contentOf(service, link, file) }))
    );
    return new FileAnswer(
      `${link.name}.zip`,
      'application/zip',
      zipFiles(
        service,
        packed.map(({ file, content }) => ({
          path: file.name,
          modified: link.created_at,
          ...content
        }))
      )
    );
  }
  const file = query.document_id ? files.find(({ id }) => id === query.document_id) : files[0];
  if (!file) throw notFound('This document');
  const canShow = inlineTypes.test(file.mime_type);
  if (!query.download && !canShow)
    throw new Refusal(409, 'NO_PREVIEW', 'This kind of file can only be downloaded');
  return new FileAnswer(
    file.name,
    file.mime_type,
    await contentOf(service, link, file),
    !query.download && canShow
  );
});

/** With the sender's company and the day across it, where the link asks for that. */
async function contentOf(service: Service, link: LinkRow, file: SharedFile) {
  if (!link.watermark) return { hash: file.hash };
  const { name } = service.db.one<{ name: string }>('SELECT name FROM companies WHERE id = :id', {
    id: link.company_id
  })!;
  return markedFile(service, file, name);
}
