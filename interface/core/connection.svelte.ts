import { untrack } from 'svelte';
import { getApiBase } from './config.ts';
import { toastStore } from './toasts.svelte.ts';

const askAgainAfter = 3000;
/** On a dead line nothing breaks off: without an answer for so long, the service is asked whether it is there. */
const patience = 15_000;
/** Lost twice within this time, a connection comes and goes. */
const unsteadyTime = 10_000;

/** Whether work can be saved now: this device has a network, and the service answers on it. */
class Connection {
  #hasNetwork = $state(globalThis.navigator?.onLine !== false);
  #answers = $state(true);
  #lostAt = -Infinity;
  #isUnsteady = false;

  constructor() {
    globalThis.addEventListener?.('online', () => (this.#hasNetwork = true));
    globalThis.addEventListener?.('offline', () => (this.#hasNetwork = false));
  }

  get state() {
    if (!this.#hasNetwork) return 'offline';
    return this.#answers ? 'online' : 'unreachable';
  }

  /** Told by every call of the service; also a refusal is an answer. */
  heard(answers: boolean) {
    if (answers === this.#answers) return;
    // One address may fail while all others answer: what waits for the service would ask there without a pause.
    if (answers) {
      if (!this.#isUnsteady) this.#restore();
      return;
    }
    this.#isUnsteady = Date.now() - this.#lostAt < unsteadyTime;
    this.#lostAt = Date.now();
    this.#answers = false;
    this.#awaitAnswer();
  }

  #restore() {
    this.#answers = true;
    toastStore.withdraw(['errors.noConnection']);
  }

  /** A user who waits calls nothing himself. */
  #awaitAnswer() {
    setTimeout(async () => {
      if (this.#answers) return;
      if (await this.#isServed()) this.#restore();
      else this.#awaitAnswer();
    }, askAgainAfter);
  }

  /** What stands before a stopped service answers in its place. */
  #isServed = () =>
    fetch(`${getApiBase()}/health`, { cache: 'no-store', signal: AbortSignal.timeout(patience) }).then(
      ({ status }) => status < 500,
      () => false
    );

  /** Aborts once the service seems to be gone while `call` waits for it. */
  async watch<Answer>(call: (lost: AbortSignal) => Promise<Answer>) {
    const lost = new AbortController();
    const watching = setInterval(async () => {
      if (await this.#isServed()) return;
      lost.abort();
      this.heard(false);
    }, patience);
    return call(lost.signal).finally(() => clearInterval(watching));
  }
}

export const connection = new Connection();

/** What failed for want of an answer comes by itself once the service answers again: for components as they start. */
export function onReconnect(work: () => unknown) {
  let wasCutOff = false;
  $effect(() => {
    const isCutOff = connection.state !== 'online';
    if (wasCutOff && !isCutOff) untrack(work);
    wasCutOff = isCutOff;
  });
}
