import type { FastifyRequest } from 'fastify';
import { callerIdOf, homeOf, identify } from './access.ts';
import type { Line } from './places.ts';
import { Refusal } from './refusal.ts';
import type { Service } from './service.ts';

function credentialOf({ method, headers, cookies }: FastifyRequest) {
  const [scheme, token] = (headers.authorization ?? '').split(' ');
  if (scheme === 'Bearer') return token;
  // Pictures and downloads can't carry a header; the cookie serves them, and can't change anything.
  return method === 'GET' ? cookies.access_token : undefined;
}

export function identifyRequest(service: Service, request: FastifyRequest, now: string) {
  const credential = credentialOf(request);
  if (!credential) throw new Refusal(401, 'SIGN_IN_REQUIRED', 'Sign in first');
  return identify(service.db, service.tokens, credential, now);
}

const lines = new WeakMap<FastifyRequest, Line>();

/** In whose line a call waits. A stranger could name himself anew with each one, so his address counts. */
export function lineOf(service: Service, request: FastifyRequest) {
  const known = lines.get(request);
  if (known) return known;
  const line = findLine(service, request);
  lines.set(request, line);
  return line;
}

function findLine(service: Service, request: FastifyRequest): Line {
  const { db } = service;
  try {
    const caller = credentialOf(request) && identifyRequest(service, request, new Date().toISOString());
    if (caller)
      return {
        line: callerIdOf(caller),
        holder: caller.kind === 'key' ? caller.companyId : homeOf(db, caller.user.id)
      };
  } catch {
    // He is refused later where he must be known.
  }
  return { line: request.ip, holder: homeOf(db) };
}
