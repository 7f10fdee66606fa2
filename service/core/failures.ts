import { createHash } from 'node:crypto';
import type { FastifyReply, FastifyRequest } from 'fastify';
import { v7 as newId } from 'uuid';
import { Refusal } from './refusal.ts';
import type { Service } from './service.ts';

/** Tells the caller what he did wrong, or that the service has failed, of which it keeps a report. */
export function refuse(service: Service, error: unknown, request: FastifyRequest, reply: FastifyReply) {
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
    .headers(keepReport(service, error as Error, request))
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

/** Answers by which headers the page can name the report; none when the database itself has failed. */
function keepReport(service: Service, error: Error, request: FastifyRequest): Record<string, string> {
  const path = request.routeOptions.url ?? '';
  const stack = error.stack ?? String(error);
  const fingerprint = createHash('sha256').update(`${request.method} ${path} ${stack}`).digest('hex');
  const id = newId();
  try {
    service.db.insert('error_reports', {
      id,
      at: new Date().toISOString(),
      fingerprint,
      request_id: request.id,
      method: request.method,
      path,
      stack
    });
  } catch {
    return {};
  }
  return { 'x-velmora-error-report': id, 'x-velmora-error-fingerprint': fingerprint };
}
