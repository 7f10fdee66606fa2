import { untrack } from 'svelte';
import { getApiBase } from './config.ts';
import { toastStore } from './toasts.svelte.ts';

const askAgainAfter = 3000;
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
    setTimeout(() => {
      if (this.#answers) return;
      fetch(`${getApiBase()}/health`, { cache: 'no-store' }).then(
        // What stands before a stopped service answers in its place.
        ({ status }) => (status < 500 ? this.#restore() : this.#awaitAnswer()),
        () => this.#awaitAnswer()
      );
    }, askAgainAfter);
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
