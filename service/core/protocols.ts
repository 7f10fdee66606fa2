import type { FastifyInstance } from 'fastify';
import type { Service } from './service.ts';

type Protocol = (app: FastifyInstance, service: Service) => void;

export const protocols: Protocol[] = [];

/**
 * For what strangers' programs speak: its addresses, its codes and its errors are a standard's, so the contract doesn't
 * describe them. Nothing checks the caller before the routes do. Its parsers and hooks reach no other call.
 */
export const defineProtocol = (protocol: Protocol) => void protocols.push(protocol);
