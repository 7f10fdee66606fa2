import { createHash } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { FastifyRequest } from 'fastify';
import Type, { type Static } from 'typebox';
import { serviceBase } from './handle.ts';
import { Refusal } from './refusal.ts';

/** The longest that "late-answers" wait, in milliseconds. */
const latest = { read: 500, write: 1000 };

/** What a test can order for coming calls, to see how the page takes it. */
export const Fault = Type.Object({
  method: Type.Optional(Type.String()),
  /** The start of the address below the service's base. */
  path: Type.String(),
  /** Each is for one call, or for `times`, but "late-answers": they come until all faults are cleared. */
  kind: Type.Enum(['error', 'delay', 'lost-answer', 'update-required', 'late-answers']),
  /** The same one delays "late-answers" in the same way. */
  seed: Type.Optional(Type.String()),
  status: Type.Optional(Type.Integer()),
  code: Type.Optional(Type.String()),
  milliseconds: Type.Optional(Type.Integer()),
  times: Type.Optional(Type.Integer())
});
export type Fault = Static<typeof Fault>;

export class Faults {
  #ordered: Fault[] = [];
  /** How often each request was answered late. */
  #late = new Map<string, number>();

  order(fault: Fault) {
    this.#ordered.push({ ...fault });
  }

  clear() {
    this.#ordered = [];
    this.#late.clear();
  }

  /** The fault for this call, if one is ordered; each is used up by the calls it is for. */
  take(request: FastifyRequest) {
    const fault = this.#ordered.find((one) => one.kind !== 'late-answers' && isFor(one, request));
    if (!fault) return;
    fault.times = (fault.times ?? 1) - 1;
    if (fault.times <= 0) this.#ordered.splice(this.#ordered.indexOf(fault), 1);
    return fault;
  }

  /** Holds back what was done for a page. Only browsers tell where a call comes from; a test's own calls needn't wait. */
  async holdBack(request: FastifyRequest) {
    const fault = this.#ordered.find((one) => one.kind === 'late-answers' && isFor(one, request));
    if (!fault || !request.headers['sec-fetch-site']) return;
    // Neither ids, which are new each time, nor the order of calls that come together change how long each waits.
    const name = `${request.method} ${request.routeOptions.url}`;
    const count = (this.#late.get(name) ?? 0) + 1;
    this.#late.set(name, count);
    const hash = createHash('sha256').update(`${fault.seed} ${name} ${count}`).digest();
    await pause((hash.readUInt32BE() / 2 ** 32) * latest[request.method === 'GET' ? 'read' : 'write']);
  }
}

const isFor = ({ method, path }: Fault, request: FastifyRequest) =>
  request.url.startsWith(serviceBase + path) && (!method || method === request.method);

/** Makes the call wait or fail as ordered. */
export async function fail(fault: Fault) {
  if (fault.milliseconds) await pause(fault.milliseconds);
  if (fault.kind === 'error') {
    const status = fault.status ?? 500;
    if (status === 500) throw new Error('Ordered by a test');
    throw new Refusal(status, fault.code ?? 'TEST_FAULT', 'Ordered by a test');
  }
  if (fault.kind === 'update-required') {
    throw new Refusal(426, 'APP_UPDATE_REQUIRED', 'This version is no longer supported', {
      details: {
        details: {
          application: 'desktop',
          minimum_version: '99.0.0',
          latest_version: '99.0.0',
          update_required: true
        }
      }
    });
  }
}
