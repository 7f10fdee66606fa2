import { createHash } from 'node:crypto';
import type { FastifyReply, FastifyRequest } from 'fastify';
import { v7 as newId } from 'uuid';
import { findCompanyAccess } from './access.ts';
import { hideSecrets } from './audit.ts';
import type { Database } from './database.ts';
import { OutsideFailure, Refusal } from './refusal.ts';
import type { Service } from './service.ts';
import type { Visit } from './visits.ts';

/** Tells the caller what he did wrong, or that the service has failed, of which it keeps a report. */
export function refuse(
  service: Service,
  error: unknown,
  request: FastifyRequest,
  reply: FastifyReply,
  /** Unknown where the call has found no feature. */
  visit?: Visit
) {
  // What is gone may come back: without this, browsers keep a 410 for good.
  void reply.header('Cache-Control', 'no-store');
  if (error instanceof OutsideFailure) {
    console.error(`[${request.id}] ${error.message}`);
    return refuse(service, error.refusal, request, reply, visit);
  }
  if (error instanceof Refusal) {
    return reply
      .status(error.status)
      .headers(error.headers)
      .send({ error: error.message, code: error.code, ...error.details });
  }
  // What the server itself can't read, such as broken JSON.
  const { statusCode = 500, message } = error as { statusCode?: number; message: string };
  if (statusCode < 500) return reply.status(statusCode).send({ error: message, code: 'INVALID_REQUEST' });

  if (isDiskFull(error)) {
    return reply.status(507).send({ error: 'There is no more room for files here', code: 'STORAGE_FULL' });
  }
  if (isStoredFileGone(error)) {
    console.error(`[${request.id}] ${message}`);
    return reply.status(404).send({ error: 'The file itself is gone', code: 'FILE_GONE' });
  }

  console.error(`[${request.id}] ${request.method} ${request.routeOptions.url}:`, error);
  return reply
    .status(500)
    .headers(keepReport(service, error as Error, request, visit))
    .send({ error: 'The service has failed', code: 'INTERNAL_ERROR' });
}

/** Said by the file system, or by the database, whose code 13 means the same. */
const isDiskFull = (error: unknown) => {
  const { code, errcode } = error as { code?: string; errcode?: number };
  return code === 'ENOSPC' || code === 'EDQUOT' || errcode === 13;
};

/** Its record is still there, as where somebody has brought back only a part of the data folder. */
const isStoredFileGone = (error: unknown) => {
  const { code, path } = error as { code?: string; path?: string };
  return code === 'ENOENT' && /[\\/][0-9a-f]{64}$/.test(path ?? '');
};

const longestStack = 20_000;

/** Answers by which headers the page can name the report; none when the database itself has failed. */
function keepReport(
  { db }: Service,
  error: Error,
  request: FastifyRequest,
  visit?: Visit
): Record<string, string> {
  const path = request.routeOptions.url ?? '';
  const stack = hideSecrets((error.stack ?? String(error)).slice(0, longestStack));
  const fingerprint = createHash('sha256').update(`${request.method} ${path} ${stack}`).digest('hex');
  const id = newId();
  try {
    db.insert('error_reports', {
      id,
      at: new Date().toISOString(),
      fingerprint,
      request_id: request.id,
      method: request.method,
      path,
      stack,
      user_id: visit?.userId,
      company_id: visit && companyOf(db, visit, request)
    });
  } catch {
    return {};
  }
  return { 'x-velmora-error-report': id, 'x-velmora-error-fingerprint': fingerprint };
}

/** For calls of a user's own, such as his settings, the company in which he was at work then. */
function companyOf(db: Database, { companyId, caller, at }: Visit, { headers }: FastifyRequest) {
  const open = headers.company_id;
  if (companyId || !caller || typeof open !== 'string' || !open) return companyId;
  return findCompanyAccess(db, caller, open, at)?.id;
}
