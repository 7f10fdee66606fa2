import type { Database } from './database.ts';

/** What features tell each other. A feature adds its events here by declaration merging. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by the features
export interface EventMap {}

type EventName = keyof EventMap & string;
type Listener<Name extends EventName> = (db: Database, data: EventMap[Name]) => void;

const listeners = new Map<string, Listener<never>[]>();

/**
 * Runs inside the change that caused the event, and is undone with it. What follows a change, such as a mail or a
 * webhook, is a job that the listener starts.
 */
export function during<Name extends EventName>(name: Name, listener: Listener<Name>) {
  listeners.set(name, [...(listeners.get(name) ?? []), listener as Listener<never>]);
}

export function emit<Name extends EventName>(db: Database, name: Name, data: EventMap[Name]) {
  for (const listener of listeners.get(name) ?? []) listener(db, data as never);
}
