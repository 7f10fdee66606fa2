export type EventProperties = Record<string, unknown>;

type EventPolicy = {
  /** The same event isn't taken again for so long. */
  dedupeMs?: number;
  maxPerMinute?: number;
  /** The properties that make two events the same; all of them where none are named. */
  keyProps?: string[];
};

const minute = 60_000;
const maxPerSession = 2000;
const maxPerMinuteOfAll = 120;

const policies: Partial<Record<string, EventPolicy>> = {
  // One blocked address tends to come in a burst, with a line number each.
  csp_violation: { dedupeMs: minute, keyProps: ['violated_directive', 'blocked_uri_host'] },
  client_error: { dedupeMs: minute, keyProps: ['source', 'component', 'message'] }
};

let acceptedInSession = 0;
let accepted: { name: string; at: number }[] = [];
const lastAccepted = new Map<string, number>();

/** Keeps a fault that repeats itself from flooding the statistics. */
export function allowTelemetryEvent(name: string, properties: EventProperties = {}): boolean {
  const {
    dedupeMs = 10_000,
    maxPerMinute = 20,
    keyProps = Object.keys(properties).sort()
  } = policies[name] ?? {};
  const now = Date.now();
  const refuse = (reason: string) => {
    console.debug(`Telemetry leaves out "${name}": ${reason}`);
    return false;
  };

  if (acceptedInSession >= maxPerSession) return refuse('session_cap');
  accepted = accepted.filter(({ at }) => now - at < minute);
  if (accepted.length >= maxPerMinuteOfAll) return refuse('global_minute_cap');
  if (accepted.filter((event) => event.name === name).length >= maxPerMinute)
    return refuse('event_minute_cap');

  const key = JSON.stringify([name, ...keyProps.map((property) => [property, String(properties[property])])]);
  if (now - (lastAccepted.get(key) ?? -Infinity) < dedupeMs) return refuse('dedupe');

  lastAccepted.set(key, now);
  acceptedInSession += 1;
  accepted.push({ name, at: now });
  return true;
}
