const storageKey = 'velmora:device-id';
let inMemory = '';

/** The same text for the same installation; it lets the user recognise his devices. */
export function getDeviceId() {
  try {
    const stored = localStorage.getItem(storageKey);
    if (stored) return stored;
  } catch {
    // Without storage the device is a new one at every start.
  }
  inMemory ||= crypto.randomUUID();
  try {
    localStorage.setItem(storageKey, inMemory);
  } catch {}
  return inMemory;
}
