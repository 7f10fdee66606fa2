import Type, { type Static } from 'typebox';
import { Refusal } from './refusal.ts';

/** What a test can order for coming calls, to see how the page takes it. */
export const Fault = Type.Object({
  method: Type.Optional(Type.String()),
  /** The start of the address below the service's base. */
  path: Type.String(),
  kind: Type.Enum(['error', 'delay', 'lost-answer', 'update-required']),
  status: Type.Optional(Type.Integer()),
  code: Type.Optional(Type.String()),
  milliseconds: Type.Optional(Type.Integer()),
  times: Type.Optional(Type.Integer())
});
export type Fault = Static<typeof Fault>;

export class Faults {
  #ordered: Fault[] = [];

  order(fault: Fault) {
    this.#ordered.push({ ...fault });
  }

  clear() {
    this.#ordered = [];
  }

  /** The fault for this call, if one is ordered; each is used up by the calls it is for. */
  take(method: string, path: string) {
    const index = this.#ordered.findIndex(
      (fault) => path.startsWith(fault.path) && (!fault.method || fault.method === method)
    );
    const fault = this.#ordered[index];
    if (!fault) return;
    fault.times = (fault.times ?? 1) - 1;
    if (fault.times <= 0) this.#ordered.splice(index, 1);
    return fault;
  }
}

/** Makes the call wait or fail as ordered. */
export async function fail(fault: Fault) {
  if (fault.milliseconds) await new Promise((resolve) => setTimeout(resolve, fault.milliseconds));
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
