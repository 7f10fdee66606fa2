import { contextBridge } from 'electron';

/** Gives the page an object that no script in it can change. */
export function expose(name: string, members: object): void {
  deepFreeze(members);
  try {
    contextBridge.exposeInMainWorld(name, members);
  } catch {
    // Only a window whose page shares the preload's world refuses.
    Object.defineProperty(window, name, { value: members, writable: false, configurable: false });
  }
}

function deepFreeze(value: object): void {
  for (const member of Object.values(value)) {
    if (typeof member === 'object' && member !== null && !Object.isFrozen(member)) deepFreeze(member);
  }
  Object.freeze(value);
}
