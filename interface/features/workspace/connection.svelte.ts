/** Whether this device has a network at all; a service that doesn't answer is another matter. */
class Connection {
  isOffline = $state(globalThis.navigator?.onLine === false);

  constructor() {
    globalThis.addEventListener?.('online', () => (this.isOffline = false));
    globalThis.addEventListener?.('offline', () => (this.isOffline = true));
  }
}

export const connection = new Connection();
