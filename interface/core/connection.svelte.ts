/** Whether work can be saved now: this device has a network, and the service answers on it. */
class Connection {
  #hasNetwork = $state(globalThis.navigator?.onLine !== false);
  #answers = $state(true);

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
    this.#answers = answers;
  }
}

export const connection = new Connection();
