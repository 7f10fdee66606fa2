import { v7 as newId } from 'uuid';
import type { Endpoint } from '#contract/endpoint.ts';
import { foldText } from '#domain/search-text.ts';
import type { Caller } from './access.ts';
import { folded } from './conditions.ts';
import { defineStep } from './database.ts';
import type { Call } from './handle.ts';

defineStep(
  '2027-01-01 core: the log says what a record was called',
  "ALTER TABLE audit_log ADD COLUMN subject TEXT NOT NULL DEFAULT ''"
);

defineStep('2027-01-01 core: long lists in the log are cut', (db) => {
  const long = db.all<{ id: string }>('SELECT id FROM audit_log WHERE length(details) > 10000');
  for (const { id } of long) {
    const { details } = db.one<{ details: string }>('SELECT details FROM audit_log WHERE id = :id', { id })!;
    db.update('audit_log', id, { details: JSON.stringify(withoutSecrets(JSON.parse(details))) });
  }
});

defineStep('2027-01-05 core: the log says of which files it tells', (db) => {
  db.run("ALTER TABLE audit_log ADD COLUMN node_ids TEXT NOT NULL DEFAULT '[]'");
  const naming = db.all<{ id: string }>(
    `SELECT id FROM audit_log WHERE path || details GLOB '*${'[0-9]'.repeat(10)}*'
       OR action GLOB '*:shareLinkId*' OR action GLOB '*:deliveryItemId*'`
  );
  for (const { id } of naming) {
    const { action, path, details } = db.one<{ action: string; path: string; details: string }>(
      'SELECT action, path, details FROM audit_log WHERE id = :id',
      { id }
    )!;
    const files = nodesIn(path, JSON.parse(details));
    // To which file these led nobody knows any more; one that doesn't exist is only for administrators.
    if (/:(shareLink|deliveryItem)Id/.test(action)) files.push(0);
    if (files.length > 0) db.update('audit_log', id, { node_ids: JSON.stringify(files) });
  }
});

defineStep(
  '2027-01-17 core: the log is searched in plain letters',
  `ALTER TABLE audit_log ADD COLUMN search_text TEXT NOT NULL DEFAULT '';
   UPDATE audit_log SET search_text = ${folded("subject || ' ' || details")};`
);

/** Who a change is booked on, and what the records were called that it names. */
export type Booking = { userId?: string; companyId?: string } & Partial<Subject>;
export type Subject = {
  subject: string;
  /** Files and folders that these records tell of, such as that of a public link. */
  nodeIds: number[];
};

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
  { userId, companyId, subject = '', nodeIds = [] }: Booking
) {
  const id = newId();
  const path = loggedPath(endpoint, params);
  const details = withoutSecrets(body) ?? null;
  const sent = JSON.stringify(details);
  db.insert('audit_log', {
    id,
    at: now,
    company_id: companyId,
    user_id: userId,
    session_id: caller?.kind === 'person' ? caller.sessionId : undefined,
    action: `${endpoint.method} ${endpoint.path}`,
    path,
    subject,
    details: sent,
    search_text: foldText(`${subject} ${sent}`),
    node_ids: JSON.stringify([...new Set([...nodeIds, ...nodesIn(path, details)])]),
    ip: device.ip,
    user_agent: device.userAgent
  });
  return id;
}

/** Under such names ids are sent. */
export const isIdName = (name: string) => /(^|_)ids?$|Id$/.test(name);

/** The files and folders that a call names by their ids, which no other records have as long. */
const nodesIn = (path: string, details: unknown) => numbersIn({ ids: path.split('/'), details });

function numbersIn(value: unknown, name = ''): number[] {
  if (typeof value === 'string') return isIdName(name) && /^\d{10,15}$/.test(value) ? [Number(value)] : [];
  return Object.entries(value ?? {}).flatMap(([key, inner]) =>
    numbersIn(inner, Array.isArray(value) ? name : key)
  );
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

const isNested = (value: unknown) => typeof value === 'object' && value !== null;
const longestList = 20;
/** Of all that one call has sent, however deep it lies: nobody reads more in a log. */
const mostValues = 400;

/** A copy for the log: secrets fall out by their names and from addresses, and long texts and lists are cut. */
export function withoutSecrets(value: unknown, room = { values: mostValues }): unknown {
  if (!value || typeof value !== 'object') {
    room.values -= 1;
    return typeof value === 'string' ? loggedText(value) : value;
  }
  if (value instanceof Uint8Array) return undefined;
  const shown: [string, unknown][] = [];
  // What a record says of itself comes before its lists, or these could take all the room.
  const entries = Object.entries(value)
    .filter(([name]) => !secretNames.test(name))
    .sort(([, one], [, other]) => Number(isNested(one)) - Number(isNested(other)));
  for (const [name, inner] of entries) {
    if (room.values <= 0 || (Array.isArray(value) && shown.length === longestList)) break;
    shown.push([name, withoutSecrets(inner, room)]);
  }
  const left = entries.length - shown.length;
  if (Array.isArray(value)) return [...shown.map(([, inner]) => inner), ...(left > 0 ? [`+${left}`] : [])];
  return Object.fromEntries([...shown, ...(left > 0 ? [['…', `+${left}`]] : [])]) as unknown;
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
