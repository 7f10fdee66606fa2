import type { Database } from './database.ts';
import type { Service } from './service.ts';

/** What features tell each other. A feature adds its events here by declaration merging. */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by the features
export interface EventMap {}

type EventName = keyof EventMap & string;
type Within<Name extends EventName> = (db: Database, data: EventMap[Name]) => void;
type After<Name extends EventName> = (service: Service, data: EventMap[Name]) => void | Promise<void>;

const withinListeners = new Map<string, Within<never>[]>();
const afterListeners = new Map<string, After<never>[]>();

/** Runs inside the change that caused the event, and is undone with it: for records that must stay true. */
export function during<Name extends EventName>(name: Name, listener: Within<Name>) {
  withinListeners.set(name, [...(withinListeners.get(name) ?? []), listener as Within<never>]);
}

/** Runs once the change is safe: for mail, webhooks and jobs. A stopped service catches up at its next start. */
export function after<Name extends EventName>(name: Name, listener: After<Name>) {
  afterListeners.set(name, [...(afterListeners.get(name) ?? []), listener as After<never>]);
}

export function emit<Name extends EventName>(db: Database, name: Name, data: EventMap[Name]) {
  for (const listener of withinListeners.get(name) ?? []) listener(db, data as never);
  if (afterListeners.has(name)) db.insert('waiting_events', { name, data: JSON.stringify(data) });
}

/** Hands the events of finished changes to their listeners, one after the other. */
export async function deliverEvents(service: Service) {
  const next = 'SELECT id, name, data FROM waiting_events ORDER BY id LIMIT 1';
  for (let event; (event = service.db.one<{ id: number; name: string; data: string }>(next));) {
    for (const listener of afterListeners.get(event.name) ?? []) {
      try {
        await listener(service, JSON.parse(event.data) as never);
      } catch (error) {
        console.error(`[events] ${event.name} failed:`, error);
      }
    }
    if (service.closed) return;
    // Only now: an event whose listeners were cut short comes again at the next start.
    service.db.run('DELETE FROM waiting_events WHERE id = :id', { id: event.id });
  }
}
