import { runtime } from './desktop-bridge.ts';

const persistedKeys = ['company_id', 'region', 'user', 'company', 'permissions'] as const;
type PersistedKey = (typeof persistedKeys)[number];

const keysThatStartAnotherSession: readonly PersistedKey[] = ['company_id', 'region', 'user'];

let generation = 0;

/** Rises when company, region or user change: whatever was cached before belongs to another session. */
export function persistedKeyGeneration(): number {
  return generation;
}

export function readPersistedKey(key: PersistedKey): string | null {
  if (runtime === 'electron') return readFrom('localStorage', key);

  const ofThisTab = readFrom('sessionStorage', key);
  if (ofThisTab !== null) return ofThisTab;

  const ofEarlierVersion = readFrom('localStorage', key);
  const ofLastTab = readFrom('localStorage', defaultName(key));
  const found = ofLastTab ?? ofEarlierVersion;
  if (ofEarlierVersion !== null) {
    if (ofLastTab === null) writeTo('localStorage', defaultName(key), ofEarlierVersion);
    writeTo('localStorage', key, null);
  }
  if (found !== null) writeTo('sessionStorage', key, found);
  return found;
}

export function writePersistedKey(key: PersistedKey, value: unknown): void {
  const text = value === null || value === undefined ? null : String(value);
  if (readPersistedKey(key) !== text) noteChange(key);

  if (runtime === 'electron') {
    writeTo('localStorage', key, text);
    return;
  }
  writeTo('sessionStorage', key, text);
  // Without this a removed value would come back from the default at the next read.
  writeTo('localStorage', defaultName(key), text);
  writeTo('localStorage', key, null);
}

/** Forgets the value of this tab; a browser's next read then answers the default, unless that goes too. */
export function forgetPersistedKey(key: PersistedKey, options: { forgetDefault?: boolean } = {}): void {
  if (runtime === 'electron' || options.forgetDefault) {
    writePersistedKey(key, null);
    return;
  }
  const forgotten = readPersistedKey(key);
  writeTo('sessionStorage', key, null);
  if (readPersistedKey(key) !== forgotten) noteChange(key);
}

/** For the tab that is in use: links that the user opens in new tabs stay in its company. */
export function passOnToNewTabs(): void {
  for (const key of persistedKeys) writePersistedKey(key, readPersistedKey(key));
}

function noteChange(key: PersistedKey) {
  if (keysThatStartAnotherSession.includes(key)) generation += 1;
}

/** Browser tabs may work for different companies; a new tab starts with what the one in use has chosen. */
function defaultName(key: PersistedKey): string {
  return `default_${key}`;
}

type StorageName = 'localStorage' | 'sessionStorage';

// Browsers throw on the mere access when storage is forbidden, and on writing when it is full.
function readFrom(storage: StorageName, name: string): string | null {
  try {
    return globalThis[storage].getItem(name);
  } catch {
    return null;
  }
}

function writeTo(storage: StorageName, name: string, value: string | null): void {
  try {
    if (value === null) globalThis[storage].removeItem(name);
    else globalThis[storage].setItem(name, value);
  } catch {
    // The page works on with what it holds in memory.
  }
}
