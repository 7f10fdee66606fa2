import { v7 as newId } from 'uuid';
import type { Endpoint } from '#contract/endpoint.ts';
import type { Caller } from './access.ts';
import { defineStep } from './database.ts';
import type { Call } from './handle.ts';

defineStep(
  '2027-01-01 core: the log says what a record was called',
  "ALTER TABLE audit_log ADD COLUMN subject TEXT NOT NULL DEFAULT ''"
);

/** Who a change is booked on. */
export type Booking = { userId?: string; companyId?: string };

const secretNames =
  /passw|secret|token|credential|authorization|cookie|api_?key|private_?key|recovery|^code$|^otp$|challenge|workflow_url/i;

/** A directory's call has no caller whom anybody knows here. */
type Change = Pick<Call, 'db' | 'now' | 'device'> & {
  params: Record<string, string>;
  body: unknown;
  caller?: Caller;
};

/** Answers the id of the entry. */
export function writeAudit(
  endpoint: Endpoint,
  { db, now, params, body, caller, device }: Change,
  { userId, companyId }: Booking,
  subject: string
) {
  const id = newId();
  db.insert('audit_log', {
    id,
    at: now,
    company_id: companyId,
    user_id: userId,
    session_id: caller?.kind === 'person' ? caller.sessionId : undefined,
    action: `${endpoint.method} ${endpoint.path}`,
    path: loggedPath(endpoint, params),
    subject,
    details: JSON.stringify(withoutSecrets(body) ?? null),
    ip: device.ip,
    user_agent: device.userAgent
  });
  return id;
}

const longestText = 500;

/**
 * A text as the log keeps it. Secrets are looked for a little beyond the cut, which would leave half of one, and not in
 * all of what a stranger may have written.
 */
export function loggedText(text: string) {
  const start = text.slice(0, 4 * longestText);
  const shown = hideInAddress(start);
  return start !== text || shown.length > longestText ? `${shown.slice(0, longestText)}…` : shown;
}

/** A copy for the log: secrets fall out by their names and from addresses, and long texts are cut. */
export function withoutSecrets(value: unknown): unknown {
  if (typeof value === 'string') return loggedText(value);
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (!value || typeof value !== 'object') return value;
  if (value instanceof Uint8Array) return undefined;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([name]) => !secretNames.test(name))
      .map(([name, inner]) => [name, withoutSecrets(inner)])
  );
}

const secretTexts: [RegExp, string][] = [
  // An address may carry a name and password, and so may a header.
  [/(:\/\/)[^\s/@]+@/g, '$1…@'],
  [/\b(Bearer|Basic)\s+[\w.~+/=-]+/gi, '$1 …'],
  // A signed token, wherever it stands.
  [/\beyJ[\w-]+\.[\w-]+(\.[\w-]*)?/g, '…'],
  [
    /((?:passw|lozink|secret|token|credential|api_?key|private_?key|cookie)[\w-]{0,40}["']?\s*[:=]\s*)("[^"]*"|'[^']*'|[^\s"'&,;)}]+)/gi,
    '$1…'
  ]
];

/** The same for words that nobody has put in order, such as the message of a failure. */
export const hideSecrets = (text: string) =>
  secretTexts.reduce((shown, [secret, sign]) => shown.replace(secret, sign), text);

/** What an address asks for may be a key under any name. */
const hideInAddress = (text: string) =>
  text.includes('://') ? hideSecrets(text.replace(/(:\/\/[^\s?"'<>]*\?)[^\s"'<>]+/g, '$1…')) : text;

/** The address for the log, with the names of secret parts in place of their values. */
export function loggedPath({ path, secretParams = [] }: Endpoint, params: Record<string, string>) {
  return path.replace(/:([A-Za-z]+)/g, (whole, name: string) =>
    secretParams.includes(name) || secretNames.test(name) ? whole : encodeURIComponent(params[name] ?? '')
  );
}
