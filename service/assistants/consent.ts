import { randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import { approveAuthorization, denyAuthorization, getAuthorization } from '#contract/assistants.ts';
import { drivePermission } from '#contract/drive.ts';
import { hashSecret } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { findNode, isVisible, visitOf } from '../drive/nodes.ts';
import { listWorkspaces } from '../drive/workspaces.ts';
import { findClient, readSealedId, sealedId } from './clients.ts';
import './tables.ts';

const requestMinutes = 10;
const codeSeconds = 60;
/** More than an assistant at work needs, so that only one that runs in circles is held up. */
const callsAMinute = 300;
const later = (now: string, seconds: number) => new Date(Date.parse(now) + seconds * 1000).toISOString();

export type AuthorizationRequest = {
  client_id: string;
  redirect_uri: string;
  state?: string;
  challenge: string;
};

export const requestIdOf = (db: Database, asked: AuthorizationRequest, now: string) =>
  sealedId(db, 'request', { ...asked, ends_at: later(now, requestMinutes * 60) });

function findRequest(db: Database, id: string, now: string) {
  const request = readSealedId<AuthorizationRequest & { ends_at: string }>(db, 'request', id);
  const isOpen =
    request &&
    request.ends_at > now &&
    !db.one('SELECT 1 FROM assistant_answers WHERE request_hash = :hash', { hash: hashSecret(id) });
  if (!isOpen) throw new Refusal(404, 'REQUEST_GONE', 'This request was answered, or has waited too long');
  return { ...request, client_name: findClient(db, request.client_id)!.client_name };
}

/** Each request is answered once. */
function takeRequest(db: Database, id: string, now: string) {
  const request = findRequest(db, id, now);
  db.run('DELETE FROM assistant_answers WHERE ends_at < :now', { now });
  db.insert('assistant_answers', { request_hash: hashSecret(id), ends_at: request.ends_at });
  return request;
}

export function backTo(
  { redirect_uri: address, state }: Pick<AuthorizationRequest, 'redirect_uri' | 'state'>,
  answer: Record<string, string>
) {
  const url = new URL(address);
  for (const [name, value] of Object.entries({ ...answer, ...(state !== undefined && { state }) }))
    url.searchParams.set(name, value);
  return url.href;
}

handle(getAuthorization, ({ db, query, now }) => {
  const { client_name, redirect_uri } = findRequest(db, query.request, now);
  const { protocol, host } = new URL(redirect_uri);
  return { client_name, client_address: host || protocol };
});

handle(denyAuthorization, ({ db, body, now }) => ({
  redirect_to: backTo(takeRequest(db, body.request, now), { error: 'access_denied' })
}));

handle(approveAuthorization, (call) => {
  const { db, company, user, body, now } = call;
  const request = takeRequest(db, body.request, now);
  const visit = visitOf(call);
  const canWrite = body.tools.includes('save_file');
  const drives = listWorkspaces(db, company.id).filter((drive) => isVisible(visit.viewer, drive));
  for (const grant of body.drive_grants) {
    // A whole drive can be opened by who sees only some of it: the assistant finds no more there than he does.
    const isWhole = drives.some(
      ({ id, root_id: rootId }) => String(id) === grant.workspace_id && String(rootId) === grant.node_id
    );
    if (isWhole) continue;
    const node = findNode(visit, grant.node_id, drivePermission.read);
    if (String(node.workspace.id) !== grant.workspace_id || node.workspace.company_id !== company.id)
      throw notFound('This folder');
  }
  const keyId = newId();
  const code = `vc_${randomBytes(32).toString('base64url')}`;
  db.insert('api_keys', {
    id: keyId,
    company_id: company.id,
    name: request.client_name || new URL(request.redirect_uri).host,
    key_hash: hashSecret(randomBytes(32).toString('hex')),
    created_at: now,
    is_reviewed: 1,
    rate_limit: callsAMinute
  });
  db.insert('assistant_connections', {
    key_id: keyId,
    user_id: user.id,
    client_id: request.client_id,
    tools: JSON.stringify([...new Set(body.tools)]),
    grants: JSON.stringify(
      body.drive_grants.map((grant) => ({ ...grant, allow_mask: canWrite ? grant.allow_mask : 1 }))
    ),
    ...(body.portfolios && { portfolios: JSON.stringify(body.portfolios) }),
    code_hash: hashSecret(code),
    code_ends_at: later(now, codeSeconds),
    challenge: request.challenge,
    redirect_uri: request.redirect_uri
  });
  return { redirect_to: backTo(request, { code }) };
});
