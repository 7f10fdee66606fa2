import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import type { Endpoint } from '#contract/endpoint.ts';
import type { Database } from './database.ts';
import { serviceBase } from './handle.ts';
import { countKeyCall } from './keys.ts';
import type { Service } from './service.ts';

type Protocol = (app: FastifyInstance, service: Service) => void;

export const protocols: Protocol[] = [];

/**
 * For what strangers' programs speak: its addresses, its codes and its errors are a standard's, so the contract doesn't
 * describe them. Nothing checks the caller before the routes do. Its parsers and hooks reach no other call.
 */
export const defineProtocol = (protocol: Protocol) => void protocols.push(protocol);

export const userAgentOf = ({ headers }: FastifyRequest) => (headers['user-agent'] ?? '').slice(0, 400);

/** Who has called, for the company's log. */
export const deviceOf = (request: FastifyRequest) => ({
  id: '',
  ip: request.ip,
  userAgent: userAgentOf(request)
});

type Use = { db: Database; key: { keyId: string; companyId: string }; now: string };

/** The company sees how these programs use their keys, as it does of all others. */
export function countProtocolCall(use: Use, { method, routeOptions }: FastifyRequest, reply: FastifyReply) {
  const path = (routeOptions.url ?? '').slice(serviceBase.length);
  countKeyCall({ ...use, endpoint: { method: method as Endpoint['method'], path } }, reply.raw);
}
